export { HomePage } from './home/HomePage.tsx'
export { Shell } from './shell/Shell.tsx'
