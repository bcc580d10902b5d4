// The first script of the worker that hosts the Kusto language service. It is served from the code editor's own
// directory, tells the editor's worker where that is, and loads it.
self.MonacoEnvironment = { baseUrl: self.location.href.replace(/[^/]*$/, "") };
importScripts(`${self.MonacoEnvironment.baseUrl}vs/base/worker/workerMain.js`);
