import { Plus, X } from "lucide-react";
import { DropdownMenu, Tabs } from "radix-ui";
import { useEffect, useRef, type MouseEvent, type ReactNode } from "react";
import { activateTab, closeTab, openTab, useWorkspace, type Tab } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";
import { commands, shownKeys } from "./commands.ts";
import { ThemeMenu } from "./ThemeMenu.tsx";

const middleButton = 1;

/** A click in the strip leaves the keys to the content. */
const keepFocus = (event: MouseEvent): void => event.preventDefault();

function TabHandle({ tab, active }: { tab: Tab; active: boolean }): ReactNode {
    const kind = tabKinds.get(tab.kind);
    const Icon = kind?.icon;
    const handle = useRef<HTMLDivElement>(null);
    useEffect(() => {
        if (active) {
            handle.current!.scrollIntoView({ block: "nearest", inline: "nearest" });
        }
    }, [active]);
    const close = (): void => void closeTab(tab.id);
    return (
        <div className="tab" ref={handle} data-active={active} onAuxClick={({ button }) => button === middleButton && close()}>
            <Tabs.Trigger
                value={tab.id}
                title={kind ? `${tab.title}, ${kind.describe(kind.restore(tab.state))}` : tab.title}
                onMouseDown={(event) => {
                    if (event.button === 0) {
                        keepFocus(event);
                        activateTab(tab.id);
                    }
                }}
            >
                {Icon && <Icon />}
                <span>{tab.title}</span>
            </Tabs.Trigger>
            <button
                type="button"
                tabIndex={-1}
                aria-label={`Close ${tab.title}`}
                title={`Close (${shownKeys(commands.closeTab)})`}
                onMouseDown={keepFocus}
                onClick={close}
            >
                <X />
            </button>
        </div>
    );
}

function NewTabMenu(): ReactNode {
    const latestClosed = useWorkspace(({ closed }) => closed.at(-1));
    // Until the menu has gone it holds the focus, which a new tab's content takes.
    const chosen = useRef<() => void>(undefined);
    const choose = (open: () => void) => (): void => {
        chosen.current = open;
    };
    const closed = (event: Event): void => {
        if (chosen.current) {
            event.preventDefault();
            chosen.current();
            chosen.current = undefined;
        }
    };
    return (
        <DropdownMenu.Root>
            <DropdownMenu.Trigger
                className="icon-button"
                aria-label="New tab"
                title={`New tab (${shownKeys(commands.newScript)} for a script)`}
            >
                <Plus />
            </DropdownMenu.Trigger>
            <DropdownMenu.Portal>
                <DropdownMenu.Content className="menu" align="start" sideOffset={4} onCloseAutoFocus={closed}>
                    {[...tabKinds].map(([id, { name, icon: Icon, beginnings }]) =>
                        beginnings.map(({ label, state }) => (
                            <DropdownMenu.Item key={`${id} ${label}`} onSelect={choose(() => openTab(id, name, state))}>
                                <Icon />
                                {label}
                            </DropdownMenu.Item>
                        )),
                    )}
                    {latestClosed && (
                        <>
                            <DropdownMenu.Separator />
                            <DropdownMenu.Item onSelect={choose(commands.reopenTab.run)}>
                                Reopen {latestClosed.title}
                                <kbd>{shownKeys(commands.reopenTab)}</kbd>
                            </DropdownMenu.Item>
                        </>
                    )}
                </DropdownMenu.Content>
            </DropdownMenu.Portal>
        </DropdownMenu.Root>
    );
}

export function TabStrip(): ReactNode {
    const { tabs, activeId } = useWorkspace();
    return (
        <header className="tab-strip">
            <Tabs.List className="tabs" aria-label="Work tabs" loop={false}>
                {tabs.map((tab) => (
                    <TabHandle key={tab.id} tab={tab} active={tab.id === activeId} />
                ))}
            </Tabs.List>
            <NewTabMenu />
            <div className="strip-space" />
            <ThemeMenu />
        </header>
    );
}
