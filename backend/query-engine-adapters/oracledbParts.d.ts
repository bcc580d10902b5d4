// The internals of the driver that `oracleDriver.ts` relies on. The driver's own types leave them out.

declare module "oracledb/lib/impl/datahandlers/buffer.js" {
    export class BaseBuffer {
        /** What the server reported about itself. */
        caps?: { dbTzOffset: number | null; dbTzRegion: string | null };
        parseOracleDate(bytes: Buffer, useLocalTime?: boolean, useDbTz?: boolean): unknown;
        parseOracleNumber(bytes: Buffer): string;
    }
    export class GrowableBuffer extends BaseBuffer {
        pos: number;
        size: number;
        writeBytesWithLength(bytes: Buffer): void;
        readOracleDate(useLocalTime: boolean, useDbTz?: boolean): unknown;
        readOracleNumber(): string;
    }
}

declare module "oracledb/lib/impl/datahandlers/oson.js" {
    import { BaseBuffer, GrowableBuffer } from "oracledb/lib/impl/datahandlers/buffer.js";
    export class OsonDecoder extends BaseBuffer {
        constructor(bytes: Buffer);
        decode(): unknown;
        _decodeNode(): unknown;
    }
    export class OsonEncoder extends GrowableBuffer {
        encode(value: unknown, maxFieldNameSize: number): Buffer;
    }
}

declare module "oracledb/lib/impl/resultset.js" {
    import type { DbType, Metadata } from "oracledb";
    export default class ResultSetImpl {
        metaData: (Metadata<unknown> & { fetchType: DbType })[];
        _setup(options: object, metaData: Metadata<unknown>[]): void;
    }
}

declare module "oracledb/lib/settings.js" {
    import type { DbType } from "oracledb";
    const settings: {
        /** How the driver returns the values of each type. */
        fetchTypeMap: Map<DbType, DbType>;
    };
    export default settings;
}

declare module "oracledb/lib/thin/protocol/protocol.js" {
    export default class Protocol {
        /** Throws the error that the server has returned. */
        _raiseException(answer: { errorInfo: { num: number; message: string; pos: number } }): never;
    }
}

declare module "oracledb/lib/thin/sqlnet/ntTcp.js" {
    import type { Duplex } from "node:stream";
    interface Address {
        hostname: string;
        port: number | string;
    }
    export default class NTTCP {
        stream: Duplex;
        connStream: Duplex;
        connected: boolean;
        /** The address of the server that redirected the client to another one. */
        originHost?: string;
        hostName: string;
        ntConnect(address: Address): Promise<void>;
        tlsConnect(context: unknown, stream: Duplex): Promise<void>;
    }
}
