const focusable = ':is(textarea, input, select, button, a[href], [tabindex="0"], .native-edit-context):not(:disabled)';

const isThere = (element: Element): boolean => element.checkVisibility();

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
