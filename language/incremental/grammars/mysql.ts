/** Where the compiled grammar lies. */
export default new URL("./mysql-fd7bdd3b.wasm", import.meta.url).href;
