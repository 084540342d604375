/*
 * Lists the methods of a gRPC server by service and reports the one that is picked. Each item is
 * known to the menu by a string only: 'service/method' for a method, or a single word for asking
 * the server or importing a file. `choose` turns that string back into a call of the matching
 * callback. The component keeps no state of its own, so a choice shows once the parent passes it
 * in again.
 */
import { Menu } from '@ark-ui/react/menu'
import { useTranslation } from 'react-i18next'
import type { GrpcMethod, GrpcService } from '../../../request/model/discovery-result'
import { Button } from '../../../ui-kit/button'
import { Check, ChevronDown, RefreshCw, Upload } from '../../../ui-kit/icons'
import { MenuSurface, MenuTrigger } from '../../../ui-kit/menu-surface'
import { Spinner } from '../../../ui-kit/spinner'
import { GrpcCallKindIcon } from './grpc-call-kind-icon'
import './grpc-method-menu.css'

export interface GrpcMethodMenuProps {
  services: readonly GrpcService[]
  /** The chosen one; both are empty while there is none. */
  service: string
  /**
   * This one decides whether the button shows a choice or the placeholder.
   */
  method: string
  /**
   * Locks the button and so the whole menu, while `loading` leaves it open for choosing among
   * methods already listed.
   */
  disabled: boolean
  loading: boolean
  /**
   * Gets the whole method, so the caller learns its call kind along with its name.
   */
  onSelect: (service: string, method: GrpcMethod) => void
  onDiscoverReflection: () => void
  onImportProto: () => void
}

/** Picks the method to call, among all that the server has. */
export function GrpcMethodMenu(props: GrpcMethodMenuProps) {
  const { services, service, method, disabled, loading, onSelect, onDiscoverReflection, onImportProto } =
    props
  const { t } = useTranslation()

  // Method values contain a slash and the two action words do not, so they cannot be mistaken for
  // each other.
  function choose(value: string) {
    if (value === 'reflection') onDiscoverReflection()
    if (value === 'import') onImportProto()
    for (const { name, methods } of services) {
      // Compares with the value as it was built for the item, so 'Dogs/Get' matches under 'Dogs'
      // only, even if 'Cats' has a 'Get' too. For the two actions the loop finds nothing.
      const chosen = methods.find((each) => value === `${name}/${each.name}`)
      if (chosen) onSelect(name, chosen)
    }
  }
  // What is listed depends on `services` and `loading`. With none and loading there is only the
  // status line; with none and idle come the status, reflection and import. Once there are
  // services, reflection stays below them and is disabled during a reload. It does not close the
  // menu, so the methods it finds appear in place. A method is disabled only if `invocable` is
  // exactly false, so one that does not say can be picked.
  return (
    <Menu.Root
      aria-label={t('debug.grpc.methodAria')}
      onSelect={({ value }) => choose(value)}
      positioning={{ placement: 'bottom-end', gutter: 4, strategy: 'fixed', sameWidth: true }}
      lazyMount
      unmountOnExit
    >
      <MenuTrigger asChild>
        <Button
          className="kr-grpc-method"
          variant="ghost"
          disabled={disabled}
          aria-busy={loading}
          aria-label={`${t('debug.grpc.methodAria')}: ${method || t('debug.grpc.selectMethod')}`}
          title={method && `${service} / ${method}`}
        >
          <span data-placeholder={!method || undefined}>
            {method ? (
              <>
                <small>{service} / </small>
                {method}
              </>
            ) : (
              t('debug.grpc.selectMethod')
            )}
          </span>
          {loading ? <Spinner /> : <ChevronDown aria-hidden="true" />}
        </Button>
      </MenuTrigger>
      <Menu.Positioner>
        <MenuSurface className="kr-dropdown-menu kr-grpc-methods">
          {services.map(({ name, methods }) => (
            <Menu.ItemGroup key={name}>
              <Menu.ItemGroupLabel className="kr-grpc-service">{name}</Menu.ItemGroupLabel>
              {methods.map((each) => (
                <Menu.Item
                  key={each.name}
                  value={`${name}/${each.name}`}
                  disabled={each.invocable === false}
                  className="kr-menu-row"
                >
                  <GrpcCallKindIcon kind={each.kind} />
                  <span className="kr-menu-label">{each.name}</span>
                  {name === service && each.name === method && <Check aria-hidden="true" />}
                </Menu.Item>
              ))}
            </Menu.ItemGroup>
          ))}
          {services.length === 0 && (
            <p role="status">{t(loading ? 'debug.grpc.loadingMethods' : 'debug.grpc.noMethods')}</p>
          )}
          {!(loading && services.length === 0) && (
            <Menu.Item value="reflection" disabled={loading} closeOnSelect={false} className="kr-menu-row">
              <RefreshCw size={14} aria-hidden="true" />
              <span className="kr-menu-label">
                {t(services.length > 0 ? 'debug.grpc.usingReflection' : 'debug.grpc.useReflection')}
              </span>
            </Menu.Item>
          )}
          {!loading && services.length === 0 && (
            <Menu.Item value="import" className="kr-menu-row">
              <Upload size={14} aria-hidden="true" />
              <span className="kr-menu-label">{t('debug.grpc.importProto')}</span>
            </Menu.Item>
          )}
        </MenuSurface>
      </Menu.Positioner>
    </Menu.Root>
  )
}
