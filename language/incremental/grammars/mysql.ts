/** Where the compiled grammar lies. */
export default new URL("./mysql-e1faaf2f.wasm", import.meta.url).href;
