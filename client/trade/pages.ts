export { OpeningStockPage } from './opening/OpeningStockPage.tsx'
export { SaleWizard } from './sale/SaleWizard.tsx'
