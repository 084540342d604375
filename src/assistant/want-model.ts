import { modelConnected } from '../ai/ai-backend'
import { i18n } from '../locales/i18n'

/** Fails when there is still no model after the user had the chance to connect one. */
export async function wantModel(): Promise<void> {
  if (await modelConnected()) return
  throw Object.assign(new Error(i18n.t('aiModel.none')), { code: 'model_missing' })
}
