import { type JsonObject, recordOf } from '../../../base/record'
import { choicesIn, field } from '../../libraries/python'
import { formType } from '../../program/contract'
import { type Knowledge, methodsOf, type Native, type Property } from '../../program/natives'
import { Shape, shapeValue } from '../../program/shape'
import { decided, itemsOf, oneOf, outside, shaped, unknown, type Value } from '../../program/values'
import { binary, boolean, each, format, integer, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'

// `class LoginForm(FlaskForm): name = StringField(validators=[DataRequired()])`: pages read what they send by these.

const kinds: Record<string, JsonObject> = {
  ...each(
    'StringField TextAreaField PasswordField HiddenField SearchField TelField RadioField SelectField',
    string,
  ),
  ...each('EmailField', format('email')),
  URLField: format('uri'),
  ...each('IntegerField IntegerRangeField', integer),
  ...each('FloatField DecimalField DecimalRangeField', number),
  BooleanField: boolean,
  DateField: format('date'),
  ...each('DateTimeField DateTimeLocalField', format('date-time')),
  TimeField: format('time'),
  ...each('SelectMultipleField MultipleFileField', { type: 'array', items: string }),
  ...each('FileField', binary),
}

/** `validators=[DataRequired(), Length(max=20)]` */
const isNeeded = (value: Value | undefined): boolean =>
  itemsOf(value).some((one) => {
    const made = oneOf(one)
    return made.is === 'outside' && /\.(?:Data|Input|File)Required\b/i.test(made.path)
  })

const formField =
  (schema: JsonObject): Native =>
  (call) => {
    const { args, named } = call
    const said = { ...schema, ...choicesIn(named.get('choices')) }
    return field(said, isNeeded(named.get('validators') ?? args[1]))({ ...call, args: [], named: new Map() })
  }

const path = 'flask.form'

const isSent = (method: string) => /^(?:POST|PUT|PATCH|DELETE)$/.test(method)

/** A form is made of whatever was sent to its page. */
const make: Native = ({ tracer, self }) => {
  const { contract } = tracer
  const schemas = schemasOf(tracer)
  const schema = schemas.ofValue(self)
  const fields = Object.values(recordOf(schemas.resolved(schema).properties))
  if (fields.length > 0 && isSent(contract.method) && contract.isAnswering) {
    const hasFile = fields.some((one) => recordOf(one).format === 'binary')
    contract.bodyAs(hasFile ? 'multipart/form-data' : formType).schema ??= schema
  }
  return shapeValue(path, new Shape(schema))
}

const member: Property = (self, tracer, name) => {
  const schemas = schemasOf(tracer)
  const property = recordOf(schemas.resolved(Shape.in(self)?.schema ?? {}).properties)[name]
  return property ? outside(`${path}.field`, { data: new Shape(recordOf(property)) }) : undefined
}

const forms = ['flask_wtf.FlaskForm', 'flask_wtf.Form', 'flask_wtf.form.FlaskForm']

const button = 'wtforms.button'

export const formKnowledge: Knowledge = {
  derived: each(forms.join(' '), (type, own, tracer) => {
    // A button is a field, too, but holds no data.
    const isButton = (name: string) => {
      const one = oneOf(tracer.member(type, name, type.module))
      return one.is === 'outside' && one.path === button
    }
    const properties = Object.entries(recordOf(own.properties)).filter(([name]) => !isButton(name))
    return { ...own, properties: Object.fromEntries(properties) }
  }),
  calls: {
    ...each('wtforms.SubmitField wtforms.fields.SubmitField', () => outside(button)),
    ...methodsOf(
      ['wtforms', 'wtforms.fields', 'wtforms.fields.html5', 'flask_wtf.file', 'flask_wtf'],
      Object.fromEntries(Object.entries(kinds).map(([name, schema]) => [name, formField(schema)])),
    ),
    ...each(forms.map((one) => `${one}.new`).join(' '), make),
    // Only what was sent can be right.
    [`${path}.validate_on_submit`]: ({ tracer: { contract } }) =>
      isSent(contract.method) ? unknown : decided(false),
    [`${path}.populate_obj`]: () => unknown,
  },
  members: {
    [`${path}.field.data`]: (self) => shaped(Shape.in(self)?.schema ?? {}),
    [`${path}.*`]: member,
  },
}
