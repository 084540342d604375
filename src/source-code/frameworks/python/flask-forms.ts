/*
 * Derives schemas from form classes and notes them as the body of the request that a page reads.
 * Field calls become schemas, and making a form notes the schema of its class as the body and
 * gives an instance that carries it. Validating then adds the token, if the body still has the
 * very schema object of that form. A form therefore has to be made before it is validated, and a
 * copy of its schema in between would break the link.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { field } from '../../libraries/python-fields'
import { choicesIn } from '../../libraries/python-options'
import { formType } from '../../program/contract'
import { type Knowledge, methodsOf, type Native, type Property, type Tracing } from '../../program/natives'
import { Shape, shapeValue } from '../../program/shape'
import {
  decided,
  instanceOf,
  isFalse,
  itemsOf,
  membersOf,
  oneOf,
  outside,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, boolean, each, format, integer, number, plain, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { protectsForms } from './flask-forgery'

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
const has = (value: Value | undefined, validator: RegExp): boolean =>
  itemsOf(value).some((one) => {
    // Only validators of packages are recognised, by the end of their path; a function of the
    // program itself doesn't count.
    const made = oneOf(one)
    return made.is === 'outside' && validator.test(made.path)
  })

const formField =
  (schema: JsonObject, isChosen = false): Native =>
  (call) => {
    const { args, named } = call
    const said = { ...schema, ...choicesIn(named.get('choices')) }
    // The validators may also come second without a name, after the label: `StringField('Name',
    // [DataRequired()])`.
    const validators = named.get('validators') ?? args[1]
    // Nothing is none of the choices.
    const mayLack =
      has(validators, /\.Optional\b/) || named.has('default') || isFalse(named.get('validate_choice'))
    // A select or radio field is needed even without a validator: `SelectField(choices=['a',
    // 'b'])` is, but not with `default='a'`, `Optional()` or `validate_choice=False`.
    const isNeeded = has(validators, /\.(?:Data|Input|File)Required\b/i) || (isChosen && !mayLack)
    // The arguments have been read above, so `field` gets the call without them and can't take the
    // label for something else.
    return field(said, isNeeded)({ ...call, args: [], named: new Map() })
  }

const path = 'flask.form'

const isSent = (method: string) => /^(?:POST|PUT|PATCH|DELETE)$/.test(method)

/** `OrderForm(meta={'csrf': False})` */
const withoutToken = new WeakSet<object>()

/** Without protection for all pages, each form has a token of its own. `class Meta: csrf = False` switches that off. */
function withToken(tracer: Tracing, form: Value | undefined, schema: JsonObject): JsonObject {
  // The type is the one that `make` attached to the instance; without it, the inner `Meta` can't
  // be looked at.
  const [typed] = (form?.is === 'outside' && form.types) || []
  const type = typed && tracer.meanings.of(typed)
  const isOff =
    type?.is === 'defined' &&
    type.code.inner.some(
      ({ name, fields }) =>
        name === 'Meta' && fields.some((one) => one.name === 'csrf' && plain(one.value) === false),
    )
  // Three things spare the token field: the class switches it off, the whole program is protected
  // by the header, or this one instance was made without it.
  if (isOff || protectsForms(tracer) || withoutToken.has(Shape.in(form) ?? {})) return schema
  // The result is a new object, because the schema belongs to the class and other pages share it.
  const whole = schemasOf(tracer).resolved(schema)
  return {
    ...whole,
    properties: { csrf_token: string, ...recordOf(whole.properties) },
    required: ['csrf_token', ...listOf(whole.required)],
  }
}

/** A form is made of whatever was sent to its page. */
const make: Native = ({ tracer, self, named }) => {
  const { contract } = tracer
  const schemas = schemasOf(tracer)
  const schema = schemas.ofValue(self)
  const fields = Object.values(recordOf(schemas.resolved(schema).properties))
  // A form on a page that is only shown, or one without known fields, says nothing about a body.
  if (fields.length > 0 && isSent(contract.method) && contract.isAnswering) {
    // A single file field is enough to make the whole body multipart. If the body has a schema
    // already, that one stays.
    const hasFile = fields.some((one) => recordOf(one).format === 'binary')
    contract.bodyAs(hasFile ? 'multipart/form-data' : formType).schema ??= schema
  }
  const shape = new Shape(schema)
  // Remembered by the shape of this instance, not by its class, since the option counts for this
  // call alone.
  if (isFalse(membersOf(named.get('meta')).get('csrf'))) withoutToken.add(shape)
  const made = shapeValue(path, shape)
  const type = oneOf(self)
  return type.is === 'type' ? { ...made, types: [instanceOf(type).typed] } : made
}

/** Only what was sent can be right. */
const validate: Native = ({ self, tracer }) => {
  const { contract } = tracer
  // With a method such as GET nothing was sent, so the outcome is certain and the branch for a
  // valid form doesn't apply.
  if (!isSent(contract.method)) return decided(false)
  const { schema } = contract.body
  // Compared by identity: a body noted from another source is left alone. Once the token is added,
  // the body has a new object, so a second validation doesn't add it again.
  if (schema && contract.isAnswering && schema === Shape.in(self)?.schema)
    contract.body.schema = withToken(tracer, self, schema)
  return unknown
}

const member: Property = (self, tracer, name) => {
  const schemas = schemasOf(tracer)
  const property = recordOf(schemas.resolved(Shape.in(self)?.schema ?? {}).properties)[name]
  // `form.name` gives a field that carries its own schema, and only `.data` on it gives the value
  // sent. For names that are no fields the answer is undefined.
  return property ? outside(`${path}.field`, { data: new Shape(recordOf(property)) }) : undefined
}

const forms = ['flask_wtf.FlaskForm', 'flask_wtf.Form', 'flask_wtf.form.FlaskForm']

/**
 * Buttons get a path of their own, by which `isButton` tells them from fields with data when the
 * schema of a class is derived.
 */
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
      Object.fromEntries(
        Object.entries(kinds).map(([name, schema]) => [
          name,
          formField(schema, /^(?:Select|Radio)Field$/.test(name)),
        ]),
      ),
    ),
    ...each(forms.map((one) => `${one}.new`).join(' '), make),
    ...methodsOf([path], each('validate_on_submit validate', validate)),
    [`${path}.populate_obj`]: () => unknown,
  },
  members: {
    [`${path}.field.data`]: (self) => shaped(Shape.in(self)?.schema ?? {}),
    [`${path}.*`]: member,
  },
}
