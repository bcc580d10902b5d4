/** Where the compiled grammar lies. */
export default new URL("./oracle-904612cf.wasm", import.meta.url).href;
