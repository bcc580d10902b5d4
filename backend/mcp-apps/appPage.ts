import { APP_PURE_HELPERS_SCRIPT } from "./appPureHelpersScript.ts";
import { APP_RUNTIME_SCRIPT } from "./appRuntimeScript.ts";
import { APP_SDK_SCRIPT } from "./appSdkBundle.ts";
import { APP_BASE_STYLES } from "./appStyles.ts";

/** Builds a self-contained page that can run its own script but can't load anything. */
export function buildAppPage(title: string, script: string): string {
    const heading = title.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
    return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'">
<title>${heading}</title>
<style>${APP_BASE_STYLES}</style>
</head>
<body>
<div id="content">Waiting for the result.</div>
<script>${APP_PURE_HELPERS_SCRIPT}${APP_SDK_SCRIPT}${APP_RUNTIME_SCRIPT}${script}</script>
</body>
</html>
`;
}
