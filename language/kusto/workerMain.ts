import { initialize } from "monaco-editor/editor/editor.worker";
import { createKustoService } from "./service.ts";

// Neither script is a module.
const folder = `${self.MonacoEnvironment.baseUrl}vs/language/kusto/`;
importScripts(`${folder}bridge.min.js`, `${folder}Kusto.Language.Bridge.min.js`);

initialize(({ getMirrorModels }) => createKustoService(getMirrorModels));
