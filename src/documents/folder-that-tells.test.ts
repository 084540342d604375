import { expect, test } from 'vitest'
import { folderThatTells } from './folder-that-tells'

test('only documents of one name are told apart, by the nearest folder that differs', () => {
  const documents = [
    { id: 'mine', name: 'shop.yaml', path: '/home/ann/shop/api/shop.yaml' },
    { id: 'clone', name: 'shop.yaml', path: 'C:\\clones\\shop-2\\api\\shop.yaml' },
    { id: 'draft', name: 'shop.yaml', path: null },
    { id: 'other', name: 'pets.yaml', path: '/home/ann/shop/api/pets.yaml' },
  ]
  expect(documents.map(({ id }) => folderThatTells(documents, id))).toEqual([
    'shop',
    'shop-2',
    undefined,
    undefined,
  ])
})
