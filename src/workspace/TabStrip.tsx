/*
 * Draws the row of tab handles with the buttons next to it, and turns mouse, wheel and drag input
 * into calls to the workspace store. The order and the active tab come from the store, and so a
 * click changes the store first and the strip follows. Pressing the mouse anywhere in the strip
 * leaves the focus where it was. Two mechanisms keep the active handle in view: an effect in the
 * handle when it becomes active, and an observer when the strip changes its size.
 */
import { Tabs } from "radix-ui";
import { useEffect, useRef, type MouseEvent, type ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { Guard } from "../pieces/Guard.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, openMenu } from "../pieces/menus.tsx";
import { restartAsNewer, useUpdateReady } from "../shell/index.ts";
import { activateTab, moveTab, titleOf, useWorkspaceStore, type Tab } from "../stores/workspaceStore.ts";
import { prepareTab, restoredTab } from "../tabs/restoredTab.ts";
import { commandEntries } from "./commandEntries.ts";
import { closeWithQuestion, hintOf } from "./commands.ts";
import { dragTab } from "./dragTab.ts";
import { openList } from "./lists.ts";
import { newTabEntries } from "./newTabs.ts";
import { TabSigns } from "./TabSigns.tsx";
import { ThemeMenu } from "./ThemeMenu.tsx";

/**
 * The value of `MouseEvent.button`, where 0 is the main button and 2 the one for context menus.
 */
const middleButton = 1;

/** A click in the strip leaves the focus in the content. */
const keepFocus = (event: MouseEvent): void => event.preventDefault();

/**
 * `as const` keeps the exact ids in the type instead of widening them to strings.
 */
const tabCommands = ["renameTab", "moveTabLeft", "moveTabRight", null, "closeTab", "closeOthers", "reopenTab"] as const;

function TabHandle({ tab, active }: { tab: Tab; active: boolean }): ReactNode {
    const handle = useRef<HTMLDivElement>(null);
    const restored = restoredTab(tab);
    const title = titleOf(tab);
    // "nearest" scrolls no further than needed, so a handle that is already in view doesn't move.
    useEffect(() => {
        if (active) {
            handle.current!.scrollIntoView({ block: "nearest", inline: "nearest" });
        }
    }, [active]);
    const close = (): void => void closeWithQuestion(tab.id);
    // The listener is on the whole handle, so a middle click closes the tab from its title as well
    // as from its close button. `auxclick` also fires for the right button, hence the check.
    return (
        <div className="tab" ref={handle} data-active={active} onAuxClick={({ button }) => button === middleButton && close()}>
            <Tabs.Trigger
                value={tab.id}
                data-hint={title}
                onPointerEnter={() => prepareTab(tab)}
                onMouseDown={(event) => {
                    // This also switches off the activation that Radix does on mouse down, since
                    // it skips its own handler once the default is prevented. That is why the tab
                    // is activated by hand below.
                    keepFocus(event);
                    // The right button activates the tab too. The press comes before the context
                    // menu and before a double click, so the commands and the rename form, which
                    // work on the active tab, get the one under the pointer. A middle click closes
                    // a tab without showing it first.
                    if (event.button !== middleButton) {
                        activateTab(tab.id);
                    }
                }}
                onDoubleClick={() => openList("name")}
                onContextMenu={(event) => openMenu(event, commandEntries(tabCommands))}
            >
                <Icon name={restored.kind ? restored.kind.icon : "warning"} />
                <span className="tab-words">
                    <span>{title}</span>
                    {restored.kind && (
                        <Guard instead={() => null}>
                            <TabSigns id={tab.id} restored={restored} />
                        </Guard>
                    )}
                </span>
            </Tabs.Trigger>
            <button
                type="button"
                tabIndex={-1}
                // Only for the mouse: a tab list may contain nothing but tabs, and there is a command for the keyboard.
                aria-hidden
                aria-label={`Close ${title}`}
                data-hint={active ? hintOf("closeTab") : `Close ${title}`}
                onMouseDown={keepFocus}
                onClick={close}
            >
                <Icon name="close" />
            </button>
        </div>
    );
}

export function TabStrip(): ReactNode {
    const { tabs, activeId } = useWorkspaceStore();
    const isUpdateReady = useUpdateReady();
    const strip = useRef<HTMLDivElement>(null);
    // Set up once for the life of the strip. Neither listener uses values from a render, so no
    // dependencies are needed.
    useEffect(() => {
        // React's wheel listeners are passive, so they couldn't prevent the default scrolling.
        const element = strip.current!;
        // Adding both directions lets an ordinary wheel scroll the strip sideways: a `deltaY` of
        // 100 with a `deltaX` of 0 moves it by 100.
        const scroll = (event: WheelEvent): void => {
            event.preventDefault();
            element.scrollLeft += event.deltaX + event.deltaY;
        };
        element.addEventListener("wheel", scroll, { passive: false });
        // A narrower window can push the active handle out of view. It is looked up at the time of
        // the call, so the observer finds the current one even though the effect never runs again.
        const observer = new ResizeObserver(() => {
            element.querySelector('[data-active="true"]')?.scrollIntoView({ block: "nearest", inline: "nearest" });
        });
        observer.observe(element);
        // The listener is removed by identity, so it has to be the same `scroll` function that was
        // added.
        return () => {
            element.removeEventListener("wheel", scroll);
            observer.disconnect();
        };
    }, []);
    // Dragging reports positions, while the store moves tabs by id, so `from` is looked up in the
    // `tabs` of this render. With `loop` off, the arrow keys stop at both ends. The button for the
    // list of tabs appears only when there is more than one to choose from.
    return (
        <header className="tab-strip" data-region="tabs" onMouseDown={keepFocus}>
            <Tabs.List
                className="tabs"
                aria-label="Work tabs"
                loop={false}
                ref={strip}
                onPointerDown={(event) => dragTab(event, (from, to) => moveTab(tabs[from]!.id, to))}
            >
                {tabs.map((tab) => (
                    <TabHandle key={tab.id} tab={tab} active={tab.id === activeId} />
                ))}
            </Tabs.List>
            <MenuButton entries={newTabEntries}>
                <IconButton icon="add" label="New tab" />
            </MenuButton>
            <div className="strip-space" />
            {tabs.length > 1 && <IconButton icon="choose" label={hintOf("tabs")} onClick={() => openList("tabs")} />}
            {isUpdateReady && (
                <button
                    type="button"
                    className="plain-button"
                    data-hint="A new version is ready. All tabs will be restored."
                    onClick={() => void restartAsNewer()}
                >
                    <Icon name="refresh" />
                    Restart
                </button>
            )}
            <ThemeMenu />
        </header>
    );
}
