export { DayReportPage } from './day/DayReportPage.tsx'
