/*
 * Tells a tracer what Django and Django REST framework do, as tables that are looked up by the
 * name of a call or member. Natives under `calls` turn library calls into values: responses carry
 * their body, media type and status as data, and serializers carry a shape. Getters under
 * `members` turn `request.data`, `request.GET` and the like into inputs of the tracer's contract,
 * so following a view's code fills in what it asks for. A serializer links the two:
 * `get_serializer` makes it, `is_valid` and `save` pass it on, and `data` reads its shape back.
 */
import { recordOf } from '../../../base/record'
import { plainBody, uploads } from '../../libraries/python-bodies'
import { contains } from '../../program/builtins'
import { type Contract, formType } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Shape, shapeValue } from '../../program/shape'
import {
  isTrue,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  sure,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, integer, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { statusOf } from '../status'
import { actionNow, serializerNow } from './django-actions'
import { basesOf, typeOf } from './django-classes'
import { djangoData, takesPart } from './django-data'
import { takeAs } from './django-forms'
import { userAsking } from './django-models'
import { ninjaCalls, ninjaData } from './django-ninja'
import { pageKnowledge } from './django-pages'
import { readAll } from './django-paths'
import { hasAttribute, ruleAbove, safeMethods } from './django-permissions'
import { putThere } from './django-put'
import { settingNamed } from './django-settings'
import { tokenKnowledge } from './django-tokens'
import { style, urlCalls } from './django-urls'
import { chosen, mappingOf, narrowed } from './django-views'
import { type MadeResponse, setLater } from './responses'

/**
 * A body is left out when none is given, when it is the constant null, or when the status is 204.
 * `Response(status=204)` therefore gives only a status, and `Response({'a': 1})` only a JSON
 * value, unless `usual` supplies a status.
 */
const response =
  (usual?: string): Native =>
  ({ args, named }) => {
    const value = args[0] ?? named.get('data')
    const status = statusOf(named.get('status') ?? args[1]) ?? usual
    const isNothing = !value || (value.is === 'constant' && value.value === null) || status === '204'
    return outside('response', {
      data: {
        ...(!isNothing && { value, mediaType: 'application/json' }),
        ...(status && { status }),
      } satisfies MadeResponse,
    })
  }

/**
 * Unlike in `response`, the second positional argument is the content type, and a status counts
 * only by name. One is always set: `HttpResponseNotFound('gone')` gives 404 with `text/html`.
 */
const page =
  (usual: string): Native =>
  ({ args, named }) => {
    const type = plainTextOf(named.get('content_type') ?? args[1])
    // `response = HttpResponse(content_type='text/csv')`: what it holds is written into it afterwards.
    const value = args[0] ?? named.get('content') ?? (type ? shaped(string) : undefined)
    // Parameters of the content type are cut off: `text/csv; charset=utf-8` becomes `text/csv`.
    // With neither content nor a content type there is no value and no media type, only a status.
    return outside('response', {
      data: {
        ...(value && { value, mediaType: type?.split(';')[0] ?? 'text/html' }),
        status: statusOf(named.get('status')) ?? usual,
      } satisfies MadeResponse,
    })
  }

/** A redirect has no body. */
const bare =
  (status: string): Native =>
  () =>
    outside('response', { data: { status } satisfies MadeResponse })

/**
 * The body is binary whatever is passed in, and no status is set here.
 */
const file: Native = ({ named }) => {
  const mediaType = plainTextOf(named.get('content_type')) ?? 'application/octet-stream'
  return outside('response', { data: { value: shaped(binary), mediaType } satisfies MadeResponse })
}

/** `HttpResponseForbidden()` says its status by its name. */
const pages = {
  '': '200',
  BadRequest: '400',
  Forbidden: '403',
  NotFound: '404',
  Gone: '410',
  ServerError: '500',
}

/**
 * Made once, because the calls and the `FILES` member below both come from it.
 */
const uploaded = uploads('django')

/** All applications of a project, each as its `apps.py` describes it. */
const installed: Native = ({ tracer, module }) =>
  list(
    tracer.program.paths.flatMap((path) => {
      // Other paths leave `home` undefined and so add nothing to the list.
      const home = path.endsWith('apps.py') ? tracer.program.module(path) : undefined
      if (home) tracer.run(home)
      // A class counts only if it builds on `AppConfig` and has a field `name` of its own; an
      // abstract base without one is skipped.
      return [...(home?.types.values() ?? [])].flatMap((type) =>
        basesOf(tracer, type).includes('AppConfig') && type.code.fields.some(({ name }) => name === 'name')
          ? tracer.call(type, [], module)
          : [],
      )
    }),
  )

/**
 * The media type is asked for at the moment the member is read, so a view that never touches
 * `request.data` asks for no JSON body through it.
 */
const body = (_: Value, { contract }: { contract: Contract }): Value => ({
  is: 'input',
  input: contract.bodyAs('application/json'),
})
const part =
  (name: 'query' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({ is: 'input' as const, input: contract[name] })

/** `registry.register(…)`, `@register_view()` at the beginning of a line */
const registers = /^(?:registry\.register|@register_\w+)\(/m

/** All applications are loaded before any address is: what their files have put into lists is there by then. */
function loadRegistering(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.paths) {
    // Only whole folders are skipped: `shop/tests/data.py` is passed over, `shop/tests.py` is not.
    if (!path.endsWith('.py') || /(?:^|\/)(?:tests?|migrations)\//.test(path)) continue
    // The text is searched first, so a file without a registering line is neither loaded nor run
    // here. An indented call does not match.
    const module = registers.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)) && program.module(path)
    if (module) tracer.run(module)
  }
}

/**
 * In `calls` and `members` a later entry replaces an earlier one of the same key, so the position
 * of a spread decides which one holds.
 */
export const djangoRest: Framework = {
  style,
  prepare: loadRegistering,
  uses: /\burlpatterns\b|^[ \t]*(?:from|import)\s+(?:rest_framework|ninja|ninja_extra)\b/m,
  readAll,
  types: djangoData.types!,
  derived: { ...djangoData.derived, ...ninjaData.derived },
  calls: {
    ...djangoData.calls,
    ...urlCalls,
    ...ninjaCalls,
    'any.as_view': ({ tracer, self: owner, args, named }) => {
      // `super().as_view()` in what a class builds on is that class as a view.
      const self = owner?.is === 'outside' && owner.path === 'super' ? owner.self : owner
      const type = self && typeOf(tracer, self)
      // `as_view(permission_classes=[AllowAny])`: this one says it in place of its class.
      const said = [...named].filter(([name]) => !/^(?:actions|http_method_names)$/.test(name))
      // The options go into a copy, since the same class may be routed elsewhere without them.
      // Being last in the new map, they win over statics of the same name. `actions` and
      // `http_method_names` are kept out because they are handled below.
      const view =
        type?.is === 'type' && said.length > 0
          ? { ...type, statics: new Map([...type.statics, ...said]) }
          : type
      const actions = args[0] ?? named.get('actions')
      // `as_view({'get': 'list'})` keeps its mapping beside the view; without an object of actions
      // the view stands alone.
      const shown =
        view && actions?.is === 'object'
          ? outside(chosen, { args: [view], data: actions })
          : (view ?? unknown)
      // For a view from outside the program, as in `RedirectView.as_view(permanent=True)`, the
      // option becomes its only argument. This returns before `http_method_names` is looked at.
      const forever = named.get('permanent')
      if (shown.is === 'outside' && forever) return { ...shown, args: [forever] }
      const methods = named.get('http_method_names')
      return methods?.is === 'list' ? outside(narrowed, { args: [shown], data: methods }) : shown
    },
    hasattr: hasAttribute,
    'super.has_permission': ruleAbove,
    // `self.kwargs['pk']`: what the address brings
    ...each('kwargs[] kwargs.get self.kwargs[] self.kwargs.get', (({ args, tracer: { contract } }) => {
      // A key that can't be told as plain text gives an unknown value instead of a parameter of
      // the path.
      const name = plainTextOf(args[0])
      return name === undefined ? unknown : { is: 'input', input: contract.path.get(name) }
    }) as Native),
    'rest_framework.permissions.SAFE_METHODS.has': ({ args }) => contains(safeMethods, args[0]),
    ...each('rest_framework.response.Response', response()),
    ...each(
      'rest_framework.exceptions.ValidationError rest_framework.exceptions.ParseError rest_framework.serializers.ValidationError',
      () => object([['status', sure('400')]]),
    ),
    ...pageKnowledge.calls,
    ...tokenKnowledge.calls,
    ...each('django.http.JsonResponse', response()),
    ...Object.fromEntries(
      Object.entries(pages).map(([name, status]) => [`django.http.HttpResponse${name}`, page(status)]),
    ),
    ...each('django.http.HttpResponseRedirect django.shortcuts.redirect', bare('302')),
    'django.http.HttpResponsePermanentRedirect': bare('301'),
    ...setLater,
    'django.http.HttpResponseNotAllowed': bare('405'),
    ...each('django.http.FileResponse django.http.StreamingHttpResponse', file),
    'django.apps.apps.get_app_configs': installed,
    // What it is handed is a test, and no view.
    'django.contrib.auth.decorators.user_passes_test': ({ args }) =>
      outside('django.contrib.auth.decorators.user_passes_test()', { data: args }),
    'django.contrib.auth.decorators.user_passes_test()': ({ args, data }) =>
      outside('django.contrib.auth.decorators.user_passes_test()()', { data, args }),
    ...each(
      'django.utils.translation.gettext_lazy django.utils.translation.gettext',
      (({ args }) => args[0]) as Native,
    ),
    ...each(
      'django.shortcuts.render django.template.response.TemplateResponse django.template.response.SimpleTemplateResponse',
      (({ named }: Call) => {
        // No status is assumed here, in contrast to `page`; the key is missing unless one is
        // named.
        const status = statusOf(named.get('status'))
        const value = shaped({ type: 'string' })
        return outside('response', { data: { value, mediaType: 'text/html', ...(status && { status }) } })
      }) as Native,
    ),
    ...uploaded.calls,
    // The one that the view names.
    get_serializer: (call) => {
      const { tracer, named } = call
      const schema = recordOf(serializerNow.in(tracer))
      const data = oneOf(named.get('data'))
      // `many=True` wraps the schema before it is used, so the request and the returned shape are
      // both arrays.
      const whole = isTrue(named.get('many')) ? { type: 'array', items: schema } : schema
      // Only data that comes from the request is given a schema; `get_serializer(order)` asks for
      // nothing. Where the call takes a part, the input gets the partial schema, while the shape
      // returned below stays whole.
      if (data.is === 'input')
        takeAs(tracer, data.input, takesPart(call) ? schemasOf(tracer).partial(whole) : whole)
      return shapeValue('django.serializer', new Shape(whole))
    },
    'django.serializer.is_valid': ({ tracer, self, named, args: [first] }: Call) => {
      // A refusal with 400 is noted only if raising is asked for, by name or as first argument.
      // The result is the serializer itself, not a truth value.
      if (isTrue(named.get('raise_exception') ?? first)) tracer.contract.refuse('400')
      return self
    },
    // `order = form.save(commit=False)`
    ...each('django.serializer.save django.form.save', (({ self }) => {
      // The first type attached to the serializer or form makes the result an instance of it. With
      // none, the serializer or form itself is handed on, so its shape is not lost.
      const [typed] = (self?.is === 'outside' && self.types) || []
      return typed ? { is: 'instance', typed } : self
    }) as Native),
  },
  members: {
    ...pageKnowledge.members,
    ...djangoData.members,
    ...ninjaData.members,
    // Lists are put together: `router.urls + others.urls`.
    'django.router.urls': (self) => list([self]),
    // `CompanyViewSet.archive.mapping`: an action and its methods
    'function.mapping': (self, tracer) => (self.is === 'function' ? mappingOf(tracer, self) : undefined),
    'django.conf.settings.*': (_, tracer, name) => settingNamed(tracer, name),
    ...methodsOf(
      ['ViewSet', 'GenericViewSet', 'ModelViewSet', 'ReadOnlyModelViewSet'].map(
        (name) => `rest_framework.viewsets.${name}`,
      ),
      {
        action: (_: Value, tracer: Call['tracer']) => {
          // The action is the one noted for this tracer at the time of reading; with none noted,
          // the member has no value.
          const action = actionNow.in(tracer)
          return action ? sure(action) : undefined
        },
      },
    ),
    // `self.request`, where `self` is known or not.
    ...methodsOf(['django.Request', 'self.request', 'request'], {
      user: (_: Value, tracer: Call['tracer']) => userAsking(tracer),
      data: body,
      body: plainBody,
      ...each('query_params GET', part('query')),
      headers: part('header'),
      // Kept apart from `headers`, as names are written differently here: `HTTP_USER_AGENT` for
      // `User-Agent`.
      META: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.environment,
      }),
      COOKIES: part('cookie'),
      // If multipart is already among the body types, as an upload needs, the body is used as it
      // stands; otherwise it is asked for as a plain form.
      POST: (_: Value, { contract }: Call['tracer']) => ({
        is: 'input' as const,
        input: contract.bodyTypes.has('multipart/form-data') ? contract.body : contract.bodyAs(formType),
      }),
      FILES: uploaded.files,
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
      '*': putThere,
    }),
    ...each('django.File.name django.File.content_type', () => shaped(string)),
    'django.File.size': () => shaped(integer),
    'django.form.cleaned_data': (self) => Shape.in(self)?.value,
    'django.serializer.data': (self) => Shape.in(self)?.value,
    'django.serializer.errors': () => ({ is: 'shaped', schema: { type: 'object' } }),
    'django.serializer.validated_data': (self) => Shape.in(self)?.value,
  },
}
