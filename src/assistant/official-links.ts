import { onOfficialSite, organizationPage, packageSearchPage } from '../base/web-addresses'
import { i18n } from '../locales/i18n'

interface OfficialLink {
  label: string
  href: string
}

const website = onOfficialSite('/')
const documentation = onOfficialSite('/docs/getting-started/introduction')

/** The project's own pages, as far as it has some, with labels in the language of the moment. */
export const officialLinks = (): OfficialLink[] =>
  [
    { label: i18n.t('aiChat.capability.linkWebsite'), href: website },
    { label: i18n.t('aiChat.capability.linkDocs'), href: documentation },
    { label: i18n.t('aiChat.capability.linkGitHub'), href: organizationPage },
    { label: i18n.t('aiChat.capability.linkNpm'), href: packageSearchPage },
  ].filter((link): link is OfficialLink => Boolean(link.href))

/** Keeps the model from inventing addresses of ours. */
export const aboutBlock = (): string =>
  [
    'ABOUT KORRINDAL (use these exact URLs when asked; never invent others):',
    ...(website ? [`- Website: ${website}`] : []),
    ...(documentation ? [`- Documentation: ${documentation}`] : []),
    ...(organizationPage ? [`- GitHub organization: ${organizationPage}`] : []),
    ...(packageSearchPage ? [`- Packages: @korrindal/* at ${packageSearchPage}`] : []),
    ...(officialLinks().length === 0 ? ['(There are none yet. Say so when asked.)'] : []),
  ].join('\n')
