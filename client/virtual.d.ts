declare module 'virtual:texts/*' {
  const packed: string
  export default packed
}
