/** Every screen but the sign-in: one module, loaded when the first of them is opened. */
export { HomePage } from './foundation/home/HomePage.tsx'
export { Shell } from './foundation/shell/Shell.tsx'
export { ExpensesPage } from './parties/money/ExpensesPage.tsx'
export { KhataPage } from './parties/money/KhataPage.tsx'
export { PaymentsPage } from './parties/money/PaymentsPage.tsx'
export { RemindersPage } from './parties/money/RemindersPage.tsx'
export { PartiesPage } from './parties/PartiesPage.tsx'
export { PartyDetailPage } from './parties/PartyDetailPage.tsx'
