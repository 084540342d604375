import { antlr4tsSQL, SQLDialect } from 'antlr4ts-sql'

const grammars = { sqlserver: SQLDialect.TSQL, oracle: SQLDialect.PLSQL }

/** What a parser finds wrong in a text for a server that can't be had here. */
export function syntaxErrors(sql: string, dialect: keyof typeof grammars): string[] {
  const parser = new antlr4tsSQL(grammars[dialect])
  const errors: string[] = []
  const listener = {
    syntaxError: (_: unknown, __: unknown, line: number, ___: number, message: string) =>
      void errors.push(`${sql.split('\n')[line - 1]}: ${message}`),
  }
  parser.getParseTree(parser.getParser(parser.getTokens(sql, [listener]), [listener]))
  return errors
}
