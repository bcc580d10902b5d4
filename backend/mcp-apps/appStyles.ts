/** The host's colours and fonts where it gives them. */
export const APP_BASE_STYLES = `
:root { color-scheme: light dark; }
body {
    margin: 0; padding: 12px;
    font: 13px/1.5 var(--font-sans, system-ui, sans-serif);
    color: var(--color-text-primary, CanvasText); background: var(--color-background-primary, Canvas);
}
h1 { margin: 0 0 8px; font-size: 14px; font-weight: 600; }
p { margin: 8px 0 0; color: var(--color-text-secondary, GrayText); }
.scroll { overflow: auto; max-height: 480px; }
table { border-collapse: collapse; font-variant-numeric: tabular-nums; }
th, td {
    max-width: 320px; padding: 3px 10px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; text-align: left;
    border-bottom: 1px solid var(--color-border-primary, color-mix(in srgb, currentColor 20%, transparent));
}
th { position: sticky; top: 0; background: var(--color-background-secondary, Canvas); }
td.null { color: var(--color-text-tertiary, GrayText); font-style: italic; }
`;
