/** The URL of the compiled grammar. */
export default new URL("./oracle-904612cf.wasm", import.meta.url).href;
