export { FbrGuidePage } from './FbrGuidePage.tsx'
export { PrinterGuidePage } from './PrinterGuidePage.tsx'
