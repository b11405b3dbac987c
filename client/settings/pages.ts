export { AppearancePage } from './appearance/AppearancePage.tsx'
export { CataloguePage } from './catalogue/CataloguePage.tsx'
export { MorePage } from './more/MorePage.tsx'
export { CredentialHistoryPage } from './sign-in/CredentialHistoryPage.tsx'
