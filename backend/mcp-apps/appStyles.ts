/** Uses the colours and fonts of the host if it provides them. */
export const APP_BASE_STYLES = `
:root { color-scheme: light dark; }
body {
    margin: 0;
    font: 13px/20px var(--font-sans, system-ui, sans-serif);
    color: var(--color-text-primary, CanvasText); background: var(--color-background-primary, Canvas);
}
p { margin: 4px 0 0; color: var(--color-text-secondary, GrayText); font-size: 12px; }
.scroll { overflow: auto; max-height: 320px; }
table { border-collapse: collapse; font-variant-numeric: tabular-nums; }
th, td {
    max-width: 320px; height: 24px; padding: 0 12px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; text-align: left;
    border-bottom: 1px solid var(--color-border-primary, color-mix(in srgb, currentColor 20%, transparent));
}
th { position: sticky; top: 0; height: 28px; border: 0; font-weight: 600; background: var(--color-background-secondary, Canvas); }
.number { text-align: right; }
td.null { color: var(--color-text-tertiary, GrayText); font-style: italic; }
button {
    padding: 0; border: 0; background: none; color: var(--color-text-primary, LinkText); font: inherit; text-decoration: underline;
}
button:disabled { opacity: 0.5; }
:focus-visible { outline: 2px solid var(--color-ring-primary, Highlight); outline-offset: -2px; }
`;
