import type { Knowledge, Property } from '../program/natives'
import { outside } from '../program/values'
import { each } from '../types/basics'

// A request, of whatever framework, while only its address and its method matter.

export const anyRequest = outside('python.request')

export const pythonRequests: Knowledge = {
  members: {
    ...each('python.request.path python.request.path_info python.url.path', ((_, { contract }) =>
      contract.addressSeen('whole')) as Property),
    'python.request.url': () => outside('python.url'),
    'python.request.method': (_, { contract }) => contract.methodAsked,
  },
}
