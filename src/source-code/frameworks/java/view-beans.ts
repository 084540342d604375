import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { plainTextOf, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { Marks } from '../marks'

// `return "carView"` may name an object that writes the answer itself, and no page:
// `@Component("carView") class CarView extends AbstractView`.

/** Classes of Spring that such objects build on. */
const writers = [
  'View',
  'AbstractView',
  'AbstractJackson2View',
  'MappingJackson2JsonView',
  'MappingJackson2XmlView',
  'AbstractPdfView',
  'AbstractXlsView',
  'AbstractXlsxView',
  'AbstractXlsxStreamingView',
]

/** `<bean id="jsonView" class="org.springframework.web.servlet.view.json.MappingJackson2JsonView"/>` */
function* namesInFiles({ program }: Tracing): Generator<string> {
  for (const [path, text] of program.settings) {
    if (!path.endsWith('.xml') || isTestFile(path)) continue
    for (const [tag] of text.matchAll(/<bean\b[^>]*\bclass="[\w.]*Mapping(?:Jackson\w*|Json)View"[^>]*>/g)) {
      const name = /\s(?:id|name)="([^"]+)"/.exec(tag)?.[1]
      if (name) yield name
    }
  }
}

const namesOfWriters = once((tracer: Tracing): ReadonlySet<string> => {
  const names = new Set(namesInFiles(tracer))
  const bases = new Set(writers)
  for (const base of bases) {
    for (const module of tracer.program.building('java', base)) {
      if (isTestFile(module.path)) continue
      for (const { code } of module.types.values()) {
        if (!code.bases.some((one) => one.is === 'named' && one.name === base)) continue
        bases.add(code.name)
        const marks = new Marks(tracer, module, code)
        const mark = marks.find(code, 'Component', 'Service', 'Named')
        const usual = code.name.charAt(0).toLowerCase() + code.name.slice(1)
        if (mark) names.add(marks.text(mark, 'value') ?? usual)
      }
    }
  }
  return names
})

/** Whether what a handler returns names an object that writes the answer: `return "carView"`, `new ModelAndView("carView")`. */
export function namesWriter(tracer: Tracing, value: Value): boolean {
  const name = value.is === 'outside' && value.path === 'ModelAndView()' ? value.args?.[0] : value
  return namesOfWriters(tracer)?.has(plainTextOf(name) ?? '') === true
}
