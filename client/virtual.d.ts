declare module 'virtual:texts' {
  const packed: string
  export default packed
}

declare module 'virtual:texts/*' {
  const packed: string
  export default packed
}
