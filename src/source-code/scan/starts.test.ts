import { expect, test } from 'vitest'
import { Program } from '../program/program'
import { Starts } from './starts'

test('who loads files by walking through a folder leads to them, and models are another matter', () => {
  const files = {
    'server.js': `require('./setups')(app)`,
    'setups.js': `module.exports = (app) => { for (const one of fs.readdirSync('parts')) require('./parts/' + one)(app) }`,
    'models.js': `for (const one of fs.readdirSync('models')) require(path.join('models', one))(new Sequelize())`,
    'parts/orders.js': `module.exports = (app) => app.get('/orders', list)`,
  }
  const program = new Program(Object.keys(files), (path) => files[path as keyof typeof files])
  const starts = new Starts(program)
  for (const [path, text] of Object.entries(files)) starts.index(path, text)
  const { all } = starts.above('javascript', new Set(['parts/orders.js']))
  expect([...all!].sort()).toEqual(['parts/orders.js', 'server.js', 'setups.js'])
})

test('in brackets, Python names what it loads on several lines', () => {
  const files = {
    'shop/main.py': 'from shop.routes import (\n    orders,\n    people,\n)',
    'shop/routes/orders.py': '',
    'shop/routes/people.py': '',
  }
  const program = new Program(Object.keys(files), (path) => files[path as keyof typeof files])
  const starts = new Starts(program)
  for (const [path, text] of Object.entries(files)) starts.index(path, text)
  const { importers } = starts.above('python', new Set(['shop/routes/people.py']))
  expect(importers?.get('shop/routes/people.py')).toEqual(['shop/main.py'])
})
