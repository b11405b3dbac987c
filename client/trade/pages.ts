export { VerifyPage } from './id-check/VerifyPage.tsx'
export { OpeningStockPage } from './opening/OpeningStockPage.tsx'
export { SaleWizard } from './sale/SaleWizard.tsx'
