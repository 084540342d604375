/**
 * Code that tries the program out, or only tells editors of others: its servers are none of the project's. Go itself
 * leaves out folders such as `_examples`.
 */
const tests =
  /(?:^|\/)(?:[fiu]?tests?|tests(?:-\w+)+|e2e-tests?|test[_-]?(?:[uU]tils?|[hH]elpers?|[iI]nfra)|__tests__|specs?|e2e|__mocks__|testdata|fixtures|cypress|codeception)\/|[._-](?:test|spec|e2e)(?:[-_.]?(?:helpers?|utils?))?\.\w+$|_test\.\w+$|(?:^|\/)(?:test_\w+|conftest)\.py$|(?:^|\/)(?:(?:\w+_)?tests|test_(?:app|utils?|helpers?|server|support|common))\.rs$|(?:^|\/)_ide_helper\w*\.php$|\w(?:Tests?|IT)\.(?:java|cs|php)$|\.(?:Unit|Integration)?Tests?\/|(?:^|\/)src\/(?:\w+Tests?|testFixtures|aat|it)\/(?:java|kotlin|resources)\/|\.d\.[cm]?ts$|(?:^|\/)_[\w-]+\/(?:.*\/)?[^/]+\.go$/

export const isTestFile = (path: string): boolean => tests.test(path)
