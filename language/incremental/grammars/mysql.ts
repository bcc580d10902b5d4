/** The URL of the compiled grammar. */
export default new URL("./mysql-fd7bdd3b.wasm", import.meta.url).href;
