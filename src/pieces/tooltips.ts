// One tooltip for the whole window. It shows the `data-hint` of the element under the pointer after a moment, or of the element with the
// focus at once.

const delay = 500;

/**
 * The tooltip in the document now. A detached one is never kept here.
 */
let shown: HTMLElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

function hide(): void {
    // Also covers a tooltip that is still waiting. Without this, a click within the delay would be
    // followed by a tooltip.
    clearTimeout(timer);
    shown?.remove();
    shown = undefined;
}

function show(owner: HTMLElement): void {
    hide();
    // "Run the script (F5)": the keys are shown separately.
    const [, words, keys] = /^(.*?)(?: \(([^()\s]+)\))?$/s.exec(owner.dataset.hint!)!;
    const tooltip = document.createElement("div");
    tooltip.className = "tooltip";
    tooltip.setAttribute("role", "tooltip");
    tooltip.append(words!);
    if (keys !== undefined) {
        tooltip.append(Object.assign(document.createElement("kbd"), { textContent: keys }));
    }
    document.body.append(tooltip);
    const { left, bottom, top, width } = owner.getBoundingClientRect();
    // These can only be read once the tooltip is in the document, because a detached element has
    // no size.
    const { offsetWidth, offsetHeight } = tooltip;
    const hasRoomBelow = bottom + offsetHeight + 8 < innerHeight;
    // Centred on the owner, but 4 pixels from the window's edges. An owner at 0 with a width of 40
    // and a tooltip of 100 give -30, which becomes 4. If the tooltip is wider than the window, its
    // start stays visible.
    tooltip.style.left = `${Math.max(4, Math.min(left + width / 2 - offsetWidth / 2, innerWidth - offsetWidth - 4))}px`;
    tooltip.style.top = `${hasRoomBelow ? bottom + 4 : top - offsetHeight - 4}px`;
    shown = tooltip;
}

const ownerOf = ({ target }: Event): HTMLElement | null => (target instanceof Element ? target.closest<HTMLElement>("[data-hint]") : null);

export function startTooltips(): void {
    let over: HTMLElement | null = null;
    addEventListener("pointerover", (event) => {
        const owner = ownerOf(event);
        // Moving between the children of one owner neither restarts the delay nor hides the
        // tooltip.
        if (owner !== over) {
            over = owner;
            hide();
            if (owner) {
                timer = setTimeout(show, delay, owner);
            }
        }
    });
    addEventListener("focusin", (event) => {
        const owner = ownerOf(event);
        if (owner?.matches(":focus-visible")) {
            show(owner);
        } else {
            hide();
        }
    });
    // Capturing is needed because `scroll` and `blur` of inner elements don't bubble up to the
    // window.
    for (const event of ["pointerdown", "keydown", "scroll", "blur"]) {
        addEventListener(event, hide, { capture: true });
    }
}
