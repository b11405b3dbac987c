export { OpeningStockPage } from './opening/OpeningStockPage.tsx'
