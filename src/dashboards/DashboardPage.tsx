import { useEffect, type ReactNode } from "react";
import { isQueryBackedTile, type Dashboard } from "../../backend/dashboards/dashboardTile.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { askValues } from "../pieces/questions.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { setTabSubject } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { loadDashboards, removeDashboard, saveDashboard, useDashboards } from "./dashboardStore.ts";
import type { DashboardState } from "./dashboardTab.tsx";
import { TileForm } from "./TileForm.tsx";
import { TileView } from "./TileView.tsx";
import { useFailures, useTilesRead } from "./tileReadings.ts";
import "./dashboards.css";

const newDashboard = (name: string): Dashboard => ({ id: crypto.randomUUID(), name, tiles: [] });

async function rename(dashboard: Dashboard): Promise<void> {
    const answers = await askValues({
        title: `What should ${dashboard.name} be called?`,
        stay: "Keep its name",
        next: "Rename it",
        fields: [{ name: "name", label: "Name", value: dashboard.name }],
    });
    const name = answers?.get("name")?.trim();
    if (name) {
        saveDashboard({ ...dashboard, name });
    }
}

function Tiles({ dashboard }: { dashboard: Dashboard }): ReactNode {
    const { id, tiles } = dashboard;
    const own = useFirstFocus<HTMLDivElement>();
    useTilesRead(tiles);
    const failures = useFailures(tiles);
    const draft = useDashboards(({ drafts }) => drafts.get(id));
    return (
        <>
            <div ref={own} className="tiles" data-region="content" tabIndex={0} data-focus>
                {tiles.length === 0 && !draft && (
                    <div className="nothing">
                        <p>A tile shows the result of a query as a number, a chart or a table, and refreshes it at its own interval.</p>
                        <CommandButton command="addTile" icon="add" kind="next">
                            Add a tile…
                        </CommandButton>
                    </div>
                )}
                {tiles.map((tile, at) => (
                    <TileView key={tile.id} dashboard={id} tile={tile} isFirst={at === 0} isLast={at === tiles.length - 1} />
                ))}
            </div>
            {draft && <TileForm dashboard={id} tile={draft} />}
            <footer className="script-status">
                <span>
                    {counted(tiles.length, "tile")}
                    {failures > 0 && `, ${failures} failed`}
                </span>
                {tiles.some(isQueryBackedTile) && <span className="status-position">Times are in this computer's time zone</span>}
            </footer>
        </>
    );
}

export default function DashboardPage({ id, state, setState }: TabProps<DashboardState>): ReactNode {
    const { dashboards, failure } = useDashboards();
    const dashboard = dashboards?.find((each) => each.id === state.dashboard);
    const name = dashboard?.name;
    useEffect(() => void loadDashboards(), []);
    useEffect(() => {
        if (dashboards && state.dashboard === "") {
            // The newest dashboard, or a first one.
            const shown = dashboards.at(-1) ?? newDashboard("Dashboard");
            if (dashboards.length === 0) {
                saveDashboard(shown);
            }
            setState({ dashboard: shown.id });
        }
    }, [dashboards, state.dashboard, setState]);
    useEffect(() => {
        if (name !== undefined) {
            setTabSubject(id, name);
        }
    }, [id, name]);
    const show = (shown: Dashboard): void => setState({ dashboard: shown.id });
    const entries = (): MenuEntries => [
        ...(dashboards ?? []).map((each) => ({ label: each.name, isChosen: each === dashboard, run: () => show(each) })),
        null,
        {
            label: "New dashboard",
            icon: "add",
            run() {
                const made = newDashboard(`Dashboard ${(dashboards?.length ?? 0) + 1}`);
                saveDashboard(made);
                show(made);
            },
        },
        dashboard && { label: "Rename…", icon: "edit", run: () => void rename(dashboard) },
        dashboard && {
            label: `Remove ${dashboard.name}`,
            icon: "delete",
            run() {
                removeDashboard(dashboard);
                setState({ dashboard: "" });
            },
        },
    ];
    const isGone = dashboards && !dashboard && state.dashboard !== "";
    return (
        <div className="dashboard-page">
            <div className="bar" data-region="bar">
                <MenuButton entries={entries}>
                    <button type="button" className="quiet-button dashboard-name">
                        <b>{name ?? "Dashboards"}</b>
                        <Icon name="choose" />
                    </button>
                </MenuButton>
                <span className="push" />
                <CommandButton command="readTiles" icon="refresh">
                    Refresh all
                </CommandButton>
                <CommandButton command="addTile" icon="add">
                    Add a tile…
                </CommandButton>
            </div>
            {dashboard ? (
                <Tiles dashboard={dashboard} />
            ) : (
                <div className="notice" data-region="content">
                    {failure !== undefined ? (
                        <p className="failed" role="alert">
                            <Icon name="failed" /> {failure}
                        </p>
                    ) : isGone ? (
                        <p>This dashboard was removed. Choose another one above.</p>
                    ) : (
                        <p className="muted">
                            <Ring /> Opening the dashboards
                        </p>
                    )}
                </div>
            )}
        </div>
    );
}
