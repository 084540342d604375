/*
 * Answers GraphQL queries over HTTP on a free local port. Each request is parsed as JSON and run
 * against a fixed schema, with functions as root values. What a test reads back, such as the last
 * headers, sits in the returned object, which the server goes on updating.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buildSchema, graphql } from 'graphql'

const schema = buildSchema(`
  type Query { pets(kind: Kind = CAT): [Pet!]!  user(id: ID!): User }
  type Mutation { rename(pet: ID!, name: String!): Pet }
  type Pet { id: ID! name: String }
  type User { name: String posts(first: Int): [Post!]! }
  type Post { title: String }
  enum Kind { CAT DOG }
`)
const pets = [{ id: '1', name: 'Tom' }]
/**
 * The library calls such functions with the arguments of the field: `first: 3` gives "Post 1" to
 * "Post 3", and without `first` there is one post.
 */
const user = ({ id }: { id: string }) => ({
  name: `User ${id}`,
  posts: ({ first = 1 }) => Array.from({ length: first }, (_, place) => ({ title: `Post ${place + 1}` })),
})

/** A GraphQL server with one pet and any user; without the header "x-token" a client is refused. */
export async function startGraphqlServer({ needsToken = true } = {}) {
  const running = { endpoint: '', lastHeaders: {} as IncomingHttpHeaders, close: () => void server.close() }
  const server = createServer(async (request, response) => {
    running.lastHeaders = request.headers
    let text = ''
    for await (const chunk of request) text += chunk
    const { query, variables, operationName } = JSON.parse(text)
    // A refusal is an ordinary 200 answer with `errors`. Renaming answers with a copy, so "Tom"
    // keeps his name for the next query.
    const answer =
      request.headers['x-token'] || !needsToken
        ? await graphql({
            schema,
            source: query,
            variableValues: variables,
            operationName,
            rootValue: { pets, user, rename: ({ name }: { name: string }) => ({ ...pets[0], name }) },
          })
        : { errors: [{ message: 'A token is needed.' }] }
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(answer))
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  running.endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/graphql`
  return running
}
