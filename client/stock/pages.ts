export { StockCountPage } from './count/StockCountPage.tsx'
export { StockPage } from './list/StockPage.tsx'
export { StockSummaryPage } from './worth/StockSummaryPage.tsx'
