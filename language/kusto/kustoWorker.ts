// The first script of the worker that hosts the Kusto language service. It is served from the code editor's own directory, passes that
// directory to the editor's worker, and loads it.
self.MonacoEnvironment = { baseUrl: self.location.href.replace(/[^/]*$/, "") };
importScripts(`${self.MonacoEnvironment.baseUrl}vs/base/worker/workerMain.js`);
