// The open terminals, with all the output of their shells. They exist as long as their tabs, whether or not these are shown.
import { FitAddon } from "@xterm/addon-fit";
import { Terminal, type ITheme } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import type { TerminalSize } from "../../backend/terminal/requests.ts";
import { useAppStore } from "../stores/appStore.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import { backgroundsOf, errorOf, paletteOf, selectionOf } from "../theme/presets.ts";
import { setTerminal, terminalRequests } from "./terminalStore.ts";

/**
 * What belongs to one tab's terminal. The object lasts until the tab is closed, while `end`
 * changes with each shell that runs in it.
 */
export interface OpenTerminal {
    terminal: Terminal;
    fit: FitAddon;
    /** Contains the terminal's own elements, and moves to wherever its tab is shown. */
    element: HTMLElement;
    /** Ends the shell. Undefined while none is running. */
    end?: () => void;
}

/** In bytes. The most that is sent to the back end at once. */
const toldTogether = 128 * 1024;
/**
 * In lines. Older output drops out of the scrollback.
 */
const mostLines = 10_000;

/**
 * By the tabs' ids. An entry here tells the asynchronous steps below that the tab still exists.
 */
const open = new Map<string, OpenTerminal>();

/** Returns the colours of the current theme. Programs choose from sixteen colours. */
function themeNow(): ITheme {
    const { themePreset, ownColour, isDarkMode } = useAppStore.getState();
    const palette = paletteOf(themePreset, ownColour, isDarkMode);
    const [background] = backgroundsOf(isDarkMode);
    const { text, muted, accent, keyword, string, number, builtIn, variable } = palette;
    const error = errorOf(isDarkMode);
    // In dark mode, black is the background and both whites are the text colour. In light mode,
    // black is the text colour and bright white the background.
    return {
        background,
        foreground: text,
        cursor: text,
        cursorAccent: background,
        selectionBackground: selectionOf(palette, isDarkMode),
        black: isDarkMode ? background : text,
        brightBlack: muted,
        white: isDarkMode ? text : muted,
        brightWhite: isDarkMode ? text : background,
        red: error,
        brightRed: string,
        green: number,
        brightGreen: number,
        yellow: builtIn,
        brightYellow: builtIn,
        blue: accent,
        brightBlue: accent,
        magenta: variable,
        brightMagenta: variable,
        cyan: keyword,
        brightCyan: keyword,
    };
}

/**
 * Runs one shell in an existing terminal and returns when it has ended. While it runs,
 * `opened.end` is set, which is how `openTerminal` decides where typed text goes.
 */
async function run(id: string, opened: OpenTerminal, folder: string): Promise<void> {
    const { terminal } = opened;
    const size: TerminalSize = { columns: terminal.cols, rows: terminal.rows };
    // What xterm has processed but the back end hasn't been told yet. It grows in the callback of
    // `write`, so after the processing and not on arrival. With parts of length 50,000, the third
    // one makes it 150,000, which is over 131,072: the sum is reported and counting starts again
    // at 0.
    let taken = 0;
    const shell = terminalRequests.open(id, size, folder).onPart((part) =>
        terminal.write(part, () => {
            taken += part.length;
            if (taken >= toldTogether) {
                void terminalRequests.taken(id, taken);
                taken = 0;
            }
        }),
    );
    opened.end = () => shell.cancel();
    setTerminal(id, { title: "" });
    let said: string;
    // Stays -1 if the request itself fails and there is no exit code.
    let exitCode = -1;
    try {
        ({ exitCode } = await shell);
        said = exitCode === 0 ? "The shell has ended." : `The shell has ended with exit code ${exitCode}.`;
    } catch (error) {
        said = (error as Error).message;
    }
    // From here on, Enter starts a new shell instead of being sent to this one.
    opened.end = undefined;
    // False once the tab has been closed. Writing would then reach a disposed terminal, and
    // `setTerminal` would bring back a deleted entry.
    if (open.has(id)) {
        terminal.write(`\r\n\u001B[2m${said} Press Enter for a new one.\u001B[0m\r\n`);
        setTerminal(id, { title: "", exitCode });
    }
}

/**
 * Creates a terminal and registers it at once, but leaves the start of the shell to the next
 * frame. The listeners stay for every later shell in the same terminal.
 */
function openTerminal(id: string, folder: string): OpenTerminal {
    const terminal = new Terminal({
        scrollback: mostLines,
        fontFamily: getComputedStyle(document.documentElement).getPropertyValue("--code-family"),
        fontSize: useAppStore.getState().codeSize,
        theme: themeNow(),
        minimumContrastRatio: 4.5,
    });
    const fit = new FitAddon();
    terminal.loadAddon(fit);
    const element = document.createElement("div");
    element.className = "terminal-room";
    const opened: OpenTerminal = { terminal, fit, element };
    open.set(id, opened);
    terminal.onData((text) => {
        if (opened.end) {
            void terminalRequests.type(id, text);
        } else if (text === "\r") {
            // Without a shell, only Enter has an effect. The new shell starts below the old
            // output, in the folder that the terminal was created with.
            void run(id, opened, folder);
        }
    });
    terminal.onResize(({ cols, rows }) => void terminalRequests.resize(id, { columns: cols, rows }));
    terminal.onTitleChange((title) => setTerminal(id, { title }));
    // Ctrl+C belongs to the shell.
    terminal.attachCustomKeyEventHandler((event) => {
        // With Shift held, the key's letter depends on Caps Lock, hence the upper case.
        const pressed = event.type === "keydown" && event.ctrlKey && event.shiftKey ? event.key.toUpperCase() : "";
        if (pressed === "C") {
            event.preventDefault();
            void navigator.clipboard.writeText(terminal.getSelection());
        } else if (pressed === "V") {
            event.preventDefault();
            void navigator.clipboard.readText().then((text) => terminal.paste(text));
        }
        // False keeps xterm from also handling the two keys itself.
        return pressed !== "C" && pressed !== "V";
    });
    // The size is known once the element is in the page. The tab may have been closed by then.
    requestAnimationFrame(() => open.get(id) === opened && void run(id, opened, folder));
    return opened;
}

/**
 * The folder counts only when the terminal is created. Later calls with the same id ignore it.
 */
export const terminalOf = (id: string, folder: string): OpenTerminal => open.get(id) ?? openTerminal(id, folder);

onTabClosed(({ id }) => {
    const closed = open.get(id);
    if (closed) {
        // This comes before the end of the shell, since `run` continues after that and looks for
        // the entry.
        open.delete(id);
        closed.end?.();
        closed.terminal.dispose();
        setTerminal(id, undefined);
    }
});

// Runs after every change in the store, whatever has changed. `themeNow` reads the store itself,
// which already has the new state when its listeners are called.
useAppStore.subscribe(({ codeSize }) => {
    for (const { terminal } of open.values()) {
        terminal.options.theme = themeNow();
        terminal.options.fontSize = codeSize;
    }
});
