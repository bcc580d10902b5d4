import { useWorkspaceStore } from "../stores/workspaceStore.ts";

const focusable = ':is(textarea, input, select, button, a[href], [tabindex="0"], .native-edit-context):not(:disabled)';

const isThere = (element: Element): boolean => element.checkVisibility();

const typedInto = "input, textarea, select, .native-edit-context";

/**
 * Whether something that has just arrived in the tab in front may take the keys. It may not when the user has gone elsewhere meanwhile: into a
 * field, a menu, or another part of the window.
 */
export function mayTakeKeys(arrived: Element = contentInFront() ?? document.body): boolean {
    const holder = document.activeElement;
    const tab = arrived.closest('[role="tabpanel"]');
    return !holder || holder.contains(arrived) || (tab?.contains(holder) === true && !holder.matches(typedInto));
}

/** Frees the keys whenever another tab comes to the front, which takes them once its content is there. Menus and dialogs keep them. */
export function freeKeysForNextTab(): void {
    useWorkspaceStore.subscribe(({ activeId }, before) => {
        const holder = document.activeElement as HTMLElement | null;
        if (activeId !== before.activeId && !holder?.closest('[role="dialog"], [role="alertdialog"], [role="menu"]')) {
            holder?.blur();
        }
    });
}

/** What takes the keys in a region: what says so by `data-focus`, or the first that can. */
function focusIn(region: Element): boolean {
    const chosen = [...region.querySelectorAll<HTMLElement>("[data-focus]")].find(isThere);
    const within = (element: Element): HTMLElement | undefined => [...element.querySelectorAll<HTMLElement>(focusable)].find(isThere);
    const target = chosen
        ? chosen.matches(focusable)
            ? chosen
            : within(chosen)
        : (within(region) ?? (region.matches("[tabindex]") ? (region as HTMLElement) : undefined));
    target?.focus();
    return target !== undefined;
}

const contentInFront = (): Element | undefined => [...document.querySelectorAll('main [role="tabpanel"]')].find(isThere);

/** Gives the keys of a tab that has come to the front to what it names by `data-focus`, unless something has them. */
export function focusTabInFront(): void {
    const content = contentInFront();
    if (document.activeElement === document.body && content?.querySelector("[data-focus]")) {
        focusIn(content);
    }
}

/** Gives the keys to the work. */
export function focusContent(): void {
    const content = contentInFront() ?? document.querySelector("main");
    const own = content?.querySelector("[data-focus]") ? content : (content?.querySelector('[data-region="content"]') ?? content);
    if (own) {
        focusIn(own);
    }
}

/** Side, tabs, and what the tab in front names: bar, content, panel. One that names nothing is a region itself. */
function regionsNow(): Element[] {
    const regions = [...document.querySelectorAll("[data-region]")].filter(isThere);
    const content = contentInFront();
    return content && !regions.some((region) => content.contains(region)) ? [...regions, content] : regions;
}

/** Goes round the regions. */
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
