export { BarChart } from './BarChart.tsx'
export { DonutChart } from './DonutChart.tsx'
export { LineChart } from './LineChart.tsx'
