export { AdminPage } from './AdminPage.tsx'
export { ControlShell } from './ControlShell.tsx'
export { ProviderPage } from './ProviderPage.tsx'
