interface TileBase {
    id: string;
    title: string;
    /** Over two columns. */
    isWide?: boolean;
}

/** Shows what a query gives. */
export interface QueryTile extends TileBase {
    tileType: "number" | "chart" | "table";
    connection: string;
    database?: string;
    sql: string;
    /** Seconds from one reading to the next; 0 for a tile that is read only when the user says so. */
    pace: number;
}

export interface NoteTile extends TileBase {
    tileType: "note";
    text: string;
}

export type Tile = QueryTile | NoteTile;

export interface DashboardTile {
    /** "note" among others. */
    tileType?: string;
}

export const isQueryBackedTile = (tile: DashboardTile): tile is QueryTile => tile.tileType !== "note";

export interface Dashboard {
    id: string;
    name: string;
    /** In the order in which they stand. */
    tiles: Tile[];
}
