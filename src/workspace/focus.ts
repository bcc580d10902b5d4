import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { keysOf } from "./keys.ts";

const focusable = ':is(textarea, input, select, button, a[href], [tabindex="0"], .native-edit-context):not(:disabled)';

const isThere = (element: Element): boolean => element.checkVisibility();

const typedInto = "input, textarea, select, .native-edit-context";

/**
 * Whether something that has just appeared in the active tab may take the focus. It may not if the user has moved on in the meantime: to a
 * field, a menu, or another part of the window.
 */
export function mayTakeKeys(arrived: Element = contentInFront() ?? document.body): boolean {
    const holder = document.activeElement;
    const tab = arrived.closest('[role="tabpanel"]');
    return !holder || holder.contains(arrived) || (tab?.contains(holder) === true && !holder.matches(typedInto));
}

/** A pause after which the user has stopped typing (ms). */
const typingPause = 500;
/** When the user last typed a letter that nothing could receive, for example because the tab is still opening. */
let lastLost = -Infinity;
/** All such text since the tab was activated. */
let lostText = "";

export function watchLostLetters(): void {
    addEventListener("keydown", (event) => {
        const { key, timeStamp } = event;
        if (document.activeElement !== document.body || !(isTyping(event) || event.getModifierState("AltGraph"))) {
            return;
        }
        if (key === "Backspace") {
            lostText = lostText.slice(0, -1);
        } else if (key === "Enter") {
            lostText += "\n";
        } else if (key.length === 1) {
            lostText += key;
            lastLost = timeStamp;
        }
    });
    addEventListener("pointerdown", () => {
        lostText = "";
    });
}

/** Returns what the user typed before the text of the active tab was there to receive it. */
export function takeLostText(): string {
    const text = lostText;
    lostText = "";
    return text;
}

/** Focuses an element that has just appeared. It must not get the second half of a word, so this waits until the user stops typing. */
export function focusArrived(element: HTMLElement): void {
    const wait = lastLost + typingPause - performance.now();
    if (wait <= 0) {
        element.focus();
        return;
    }
    setTimeout(() => {
        if (document.activeElement === document.body && element.isConnected && isThere(element)) {
            focusArrived(element);
        }
    }, wait);
}

/** When the user last typed a letter into a field of a tab (ms). Any other key and any click reset it. */
let lastTyped = -Infinity;

const stopTyping = (): void => {
    lastTyped = -Infinity;
};

type TypedKey = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey">;

const isTyping = ({ key, ctrlKey, metaKey, altKey }: TypedKey): boolean =>
    !ctrlKey && !metaKey && !altKey && !/^(?:F\d+|Escape|Tab)$/.test(key);

function watchTyping(event: KeyboardEvent): void {
    const isInTab = (event.target as Element).matches(`main [role="tabpanel"] :is(${typedInto})`);
    lastTyped = isInTab && isTyping(event) && event.key.length === 1 ? event.timeStamp : -Infinity;
}

/** Ignores what the user types until they pause, click or use a command. */
function ignoreTyping(): void {
    const over = new AbortController();
    const options = { capture: true, signal: over.signal };
    const end = (): void => over.abort();
    let pause = setTimeout(end, typingPause);
    const ignore = (event: KeyboardEvent): void => {
        if (isTyping(event)) {
            event.preventDefault();
            event.stopImmediatePropagation();
            clearTimeout(pause);
            pause = setTimeout(end, typingPause);
        } else {
            end();
        }
    };
    addEventListener("keydown", ignore, options);
    addEventListener("pointerdown", end, options);
}

/**
 * Ignores a typed key in a page that can't be changed while it is being saved, and what follows without a pause. Otherwise the rest of a word
 * would be accepted once the save has ended.
 */
export function refuseTyping(event: Pick<KeyboardEvent, "preventDefault" | "stopPropagation"> & TypedKey): boolean {
    const isRefused = isTyping(event);
    if (isRefused) {
        event.preventDefault();
        event.stopPropagation();
        ignoreTyping();
    }
    return isRefused;
}

/**
 * Releases the focus whenever a tab is activated, so that its content can take it once it is there. Menus and dialogs keep it. If a tab
 * closes while the user is typing in it, for example once it has been saved, the rest of the text isn't typed into the next tab.
 */
export function freeKeysForNextTab(): void {
    addEventListener("keydown", watchTyping, { capture: true });
    addEventListener("pointerdown", stopTyping, { capture: true });
    useWorkspaceStore.subscribe(({ activeId, tabs, activations }, before) => {
        const holder = document.activeElement as HTMLElement | null;
        const wasActive = activeId === before.activeId;
        const content = contentInFront();
        // A tab that was activated a moment ago may not be in the page yet.
        if (wasActive && (activations === before.activations || !content?.id.endsWith(activeId!) || content.contains(holder))) {
            return;
        }
        lostText = "";
        if (performance.now() - lastTyped < typingPause && !tabs.some(({ id }) => id === before.activeId)) {
            ignoreTyping();
        }
        if (!holder?.closest('[role="dialog"], [role="alertdialog"], [role="menu"]')) {
            holder?.blur();
        }
        if (wasActive) {
            focusTabInFront();
        }
    });
}

/** Focuses an element in a region: the one with `data-focus`, or else the first that can have the focus. */
function focusIn(region: Element): boolean {
    const chosen = [...region.querySelectorAll<HTMLElement>("[data-focus]")].find(isThere);
    const within = (element: Element): HTMLElement | undefined => [...element.querySelectorAll<HTMLElement>(focusable)].find(isThere);
    const target = chosen
        ? chosen.matches(focusable)
            ? chosen
            : within(chosen)
        : (within(region) ?? (region.matches("[tabindex]") ? (region as HTMLElement) : undefined));
    if (target) {
        focusArrived(target);
    }
    return target !== undefined;
}

const contentInFront = (): Element | undefined => [...document.querySelectorAll('main [role="tabpanel"]')].find(isThere);

/** Focuses the `data-focus` element of a tab that has been activated, unless something already has the focus. */
export function focusTabInFront(): void {
    const content = contentInFront();
    if (document.activeElement === document.body && content?.querySelector("[data-focus]")) {
        focusIn(content);
    }
}

/** Moves the focus to the tab's content. */
export function focusContent(): void {
    const content = contentInFront() ?? document.querySelector("main");
    const own = content?.querySelector("[data-focus]") ? content : (content?.querySelector('[data-region="content"]') ?? content);
    // Some content is empty until the user has chosen something in the bar.
    if (own && !focusIn(own)) {
        focusIn(content!);
    }
}

/** After a click in the bar above a tab's content, people go on typing below it. On a button, Enter would do the same thing again. */
function returnKeys(event: MouseEvent): void {
    const target = event.target as Element;
    if (target.matches(".overlay")) {
        // A click beside a dialog doesn't take the focus from it.
        event.preventDefault();
    } else if (target.closest('.bar[data-region="bar"]') && !target.closest("input, textarea, select, label")) {
        event.preventDefault();
        // An opening menu takes the focus itself.
        if (!target.closest("[aria-haspopup]")) {
            focusContent();
        }
    }
}

/**
 * If a button in the bar is disabled at the moment when it is clicked, for example because a query ends, the browser reports no `mousedown`, but
 * takes the focus away.
 */
function replaceTakenKeys({ target }: PointerEvent): void {
    if ((target as Element).closest('.bar[data-region="bar"]')) {
        focusTabInFront();
    }
}

/** The element with the focus may disappear or be disabled, often by its own click. The list or text of its tab then gets the focus. */
function replaceLostHolder({ target, relatedTarget }: FocusEvent): void {
    const holder = target as Element;
    const tab = holder.closest('[role="tabpanel"]');
    if (relatedTarget || !tab) {
        return;
    }
    setTimeout(() => {
        const isLost = !isThere(holder) || holder.matches(":disabled");
        // A field isn't a safe place for keys that were meant for something else.
        if (isLost && contentInFront() === tab && !tab.querySelector("[data-focus]")?.matches(typedInto)) {
            focusTabInFront();
        }
    });
}

/**
 * The browser undoes the last change to any field in the window, and moves the focus there. Someone who presses Ctrl+Z in a list or in another
 * field doesn't mean that one, unless both are in the same form.
 */
function undoHere(event: InputEvent): void {
    const holder = document.activeElement as HTMLInputElement | null;
    const changed = event.target as HTMLInputElement;
    if (event.inputType.startsWith("history") && changed !== holder && !(holder?.form && holder.form === changed.form)) {
        event.preventDefault();
    }
}

/**
 * Ctrl+C is meant for the place with the focus, but the browser would copy a text that is still selected elsewhere. Fields have their own
 * selection. A menu may be about the selected text, and a dialog returns the focus.
 */
function releaseSelection({ target }: FocusEvent): void {
    const selection = getSelection()!;
    const holder = target as Element;
    if (!selection.containsNode(holder, true) && !holder.closest(`${typedInto}, [role="dialog"], [role="alertdialog"], [role="menu"]`)) {
        selection.removeAllRanges();
    }
}

const isSelectable = (element?: Element | null): element is Element => !!element && getComputedStyle(element).userSelect === "text";

/** Ctrl+A selects the text that was clicked, such as a message or a statement. The browser would select all texts in the window. */
function selectClickedText(event: KeyboardEvent): void {
    if (keysOf(event) !== "Ctrl+A" || event.defaultPrevented || (event.target as Element).matches(typedInto)) {
        return;
    }
    event.preventDefault();
    const selection = getSelection()!;
    let text = selection.anchorNode?.parentElement;
    if (isSelectable(text)) {
        while (isSelectable(text.parentElement)) {
            text = text.parentElement;
        }
        selection.selectAllChildren(text);
    }
}

export function keepKeysInContent(): void {
    addEventListener("focusin", releaseSelection);
    addEventListener("keydown", selectClickedText);
    addEventListener("beforeinput", undoHere);
    addEventListener("mousedown", returnKeys);
    addEventListener("pointerup", replaceTakenKeys);
    addEventListener("focusout", replaceLostHolder);
}

/** Returns the sidebar, the tabs, and the active tab's regions: bar, content, panel. A tab without any is a region itself. */
function regionsNow(): Element[] {
    const regions = [...document.querySelectorAll("[data-region]")].filter(isThere);
    const content = contentInFront();
    return content && !regions.some((region) => content.contains(region)) ? [...regions, content] : regions;
}

/** Moves the focus to the next or previous region. After the last one comes the first. */
export function stepRegion(step: 1 | -1): void {
    const regions = regionsNow();
    const from = regions.findLastIndex((region) => region.contains(document.activeElement));
    for (let tried = 1; tried <= regions.length; tried++) {
        const at = from < 0 && step < 0 ? regions.length - tried : from + step * tried;
        if (focusIn(regions.at(at % regions.length)!)) {
            return;
        }
    }
}
