// What the framework and its packages bring along.

export const verbs = ['get', 'post', 'put', 'patch', 'delete']

/** What the ready-made views answer, and what they do with the things that they are about. */
export const ready: Record<string, [method: string, action: string][]> = {
  ListAPIView: [['GET', 'list']],
  CreateAPIView: [['POST', 'create']],
  RetrieveAPIView: [['GET', 'retrieve']],
  UpdateAPIView: [
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
  ],
  DestroyAPIView: [['DELETE', 'destroy']],
  ListCreateAPIView: [
    ['GET', 'list'],
    ['POST', 'create'],
  ],
  RetrieveUpdateAPIView: [
    ['GET', 'retrieve'],
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
  ],
  RetrieveDestroyAPIView: [
    ['GET', 'retrieve'],
    ['DELETE', 'destroy'],
  ],
  RetrieveUpdateDestroyAPIView: [
    ['GET', 'retrieve'],
    ['PUT', 'update'],
    ['PATCH', 'partial_update'],
    ['DELETE', 'destroy'],
  ],
}

/** Pages of the framework's own making. */
export const pageMethods: Record<string, string[]> = {
  TemplateView: ['GET'],
  RedirectView: ['GET'],
  ListView: ['GET'],
  // A list that `django_filters` searches.
  FilterView: ['GET'],
  DetailView: ['GET'],
  FormView: ['GET', 'POST'],
  CreateView: ['GET', 'POST'],
  UpdateView: ['GET', 'POST'],
  DeleteView: ['GET', 'POST'],
  AuthorizationView: ['GET', 'POST'],
  // A form that people fill in step by step.
  WizardView: ['GET', 'POST'],
}

/** Packages build on the ready-made views, and call theirs alike: `BulkModelViewSet` is a `ModelViewSet`. */
export function usual<Known>(table: Record<string, Known>, name: string): Known | undefined {
  const like = Object.keys(table).filter((one) => name.endsWith(one))
  return table[like.sort((one, other) => other.length - one.length)[0] ?? '']
}

const allActions = ['list', 'create', 'retrieve', 'update', 'partial_update', 'destroy']
export const actions: Record<string, string[]> = {
  ModelViewSet: allActions,
  // Of a package that sends notices to phones.
  DeviceViewSet: allActions,
  DeviceAuthorizedViewSet: allActions,
  ReadOnlyModelViewSet: ['list', 'retrieve'],
  // Of a package that keeps what a program's users prefer.
  PreferenceViewSet: ['list', 'retrieve', 'update', 'partial_update'],
  PreferencesViewSet: ['list', 'retrieve', 'update', 'partial_update'],
  ListModelMixin: ['list'],
  CreateModelMixin: ['create'],
  RetrieveModelMixin: ['retrieve'],
  UpdateModelMixin: ['update', 'partial_update'],
  DestroyModelMixin: ['destroy'],
}

/** Sets of views of packages may say what they do by their names alone: `ReadAndDeleteOnlyViewSet`. */
export function actionsOf(name: string): string[] {
  const known = usual(actions, name)
  if (known || !name.endsWith('ViewSet')) return known ?? []
  const words = name.split(/(?=[A-Z])/)
  return [...new Set(words.flatMap((word) => byWord[word] ?? []))]
}

const byWord: Record<string, string[]> = {
  Read: ['list', 'retrieve'],
  List: ['list'],
  Retrieve: ['retrieve'],
  Create: ['create'],
  Update: ['update', 'partial_update'],
  Delete: ['destroy'],
  Destroy: ['destroy'],
}

/** What routers for many things at once let do with all of a list. */
export const bulkMethods: Record<string, [method: string, isDetail: boolean]> = {
  bulk_update: ['PUT', false],
  bulk_partial_update: ['PATCH', false],
  partial_bulk_update: ['PATCH', false],
  bulk_destroy: ['DELETE', false],
}

export const actionMethods: Record<string, [method: string, isDetail: boolean]> = {
  list: ['GET', false],
  create: ['POST', false],
  retrieve: ['GET', true],
  update: ['PUT', true],
  partial_update: ['PATCH', true],
  destroy: ['DELETE', true],
}
