interface TileBase {
    id: string;
    title: string;
    /** Whether the tile is two columns wide. */
    isWide?: boolean;
}

/** Shows the result of a query. */
export interface QueryTile extends TileBase {
    tileType: "number" | "chart" | "table";
    connection: string;
    database?: string;
    sql: string;
    /** The refresh interval in seconds, or 0 if the tile is only refreshed by the user. */
    pace: number;
}

export interface NoteTile extends TileBase {
    tileType: "note";
    text: string;
}

export type Tile = QueryTile | NoteTile;

export interface DashboardTile {
    /** For example "note". */
    tileType?: string;
}

export const isQueryBackedTile = (tile: DashboardTile): tile is QueryTile => tile.tileType !== "note";

export interface Dashboard {
    id: string;
    name: string;
    /** In display order. */
    tiles: Tile[];
}
