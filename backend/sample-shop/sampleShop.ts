/*
 * Builds a small shop database with invented but consistent data. `makeSampleShop` calls `makeIn`,
 * which drops the old contents, creates the schema and fills it in one transaction; the file
 * itself is only deleted if SQLite can't read it. `fill` takes its random choices from one
 * repeatable sequence, so the same `now` gives the same data, and an added or removed draw shifts
 * those after it. Products and customers come before sales, which need the prices and joining
 * times collected on the way.
 */
import { rmSync } from "node:fs";
import { DatabaseSync, type DatabaseSyncInstance } from "@photostructure/sqlite";
import { quotedName } from "../../language/sqlNames.ts";
import { regions } from "./people.ts";
import { schema } from "./schema.ts";

/**
 * Product names suffice for ids up to 329, from five categories, six things and eleven makes. At
 * 330, the index into `makes` would be past its end.
 */
const counts = { suppliers: 41, products: 312, customers: 1200, sales: 4100 };
const years = 3;
const day = 86_400_000;

/** Returns the same sequence of numbers each time (xorshift), from 0 up to but not including 1. */
function createDice(): () => number {
    // Must not be 0, because shifts and xors of 0 only give 0 again.
    let state = 2_463_534_242;
    return () => {
        state ^= state << 13;
        state ^= state >>> 17;
        state ^= state << 5;
        return (state >>> 0) / 2 ** 32;
    };
}

const goods: Record<string, { things: string[]; from: number; to: number }> = {
    Kitchen: { things: ["Kettle", "Bread knife", "Teapot", "Scales", "Chopping board", "Pepper mill"], from: 9, to: 80 },
    Garden: { things: ["Spade", "Watering can", "Bird table", "Lantern", "Hammock", "Secateurs"], from: 12, to: 160 },
    Office: { things: ["Desk lamp", "Notebook", "Fountain pen", "Letter tray", "Stapler", "Wall clock"], from: 4, to: 90 },
    Bicycle: { things: ["Bell", "Saddle", "Pannier", "Pump", "Helmet", "Front light"], from: 6, to: 140 },
    Toys: { things: ["Kite", "Puzzle", "Wooden train", "Marble run", "Yo-yo", "Chess set"], from: 3, to: 70 },
};
const makes = ["Alba", "Bjørk", "Café", "Déjà", "Ember", "Fjord", "Ginkgo", "Hygge", "Iris", "Jasmin", "Kōri"];
const notes = [
    "Rings the bell twice",
    "Wants invoices on paper 📄",
    "Moved in spring;\nthe old address is still in the files",
    "Pays late, but pays",
    'Says "call after 6"',
];

const dateOf = (time: number): string => new Date(time).toISOString().slice(0, 10);
/**
 * The same form as the result of SQLite's datetime(), also in UTC, so that comparing the texts
 * compares the times.
 */
const momentOf = (time: number): string => new Date(time).toISOString().slice(0, 19).replace("T", " ");

/** Fills the tables with data up to `now` (in milliseconds since 1970), so that queries about last week find something. */
function fill(database: DatabaseSyncInstance, now: number): void {
    const roll = createDice();
    const between = (from: number, to: number): number => from + Math.floor(roll() * (to - from + 1));
    const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(roll() * items.length)]!;
    const chance = (part: number): boolean => roll() < part;
    /** Prices are in quarters of a euro. SQLite has no decimal numbers, and only sums of these are exact. */
    const price = (from: number, to: number): number => between(from * 4, to * 4) / 4;
    // The INSERT names no columns, so values must come in the order of the schema, and `columns`
    // must be the table's full number of columns.
    const inserter = (table: string, columns: number): ((...values: (string | number | null)[]) => void) => {
        const statement = database.prepare(`INSERT INTO ${table} VALUES (${Array(columns).fill("?").join(", ")})`);
        return (...values) => void statement.run(...values);
    };

    const addSupplier = inserter("supplier", 5);
    for (let id = 1; id <= counts.suppliers; id++) {
        const { country, family } = pick(regions);
        const email = chance(0.8) ? `orders@supplier${id}.example` : null;
        addSupplier(id, `${pick(family)} ${pick(["& Co.", "Ltd", "GmbH", "SA"])} ${id}`, country, email, between(2, 45));
    }

    const addProduct = inserter("product", 9);
    const addStock = inserter("stock", 4);
    const prices: number[] = [];
    const categories = Object.keys(goods);
    for (let id = 1; id <= counts.products; id++) {
        // The id is taken apart so that no two products share a name, which is UNIQUE. Id 312
        // gives category 312 % 5 = 2 (Office), thing 62 % 6 = 2 (Fountain pen) and make 10 (Kōri),
        // which is 312 / 30 rounded down.
        const category = categories[id % categories.length]!;
        const { things, from, to } = goods[category]!;
        const thing = things[Math.floor(id / categories.length) % things.length]!;
        const make = makes[Math.floor(id / categories.length / things.length)]!;
        prices[id] = price(from, to);
        const details = chance(0.7)
            ? JSON.stringify({ colour: pick(["red", "blue", "oak", "black"]), washable: chance(0.5), parts: between(1, 12) })
            : null;
        const endedOn = chance(0.08) ? dateOf(now - between(10, 600) * day) : null;
        // Half the price, rounded down to a quarter of a euro: 9.25 gives 18 / 4 = 4.5.
        const cost = Math.max(0.25, Math.floor(prices[id]! * 2) / 4);
        addProduct(
            id,
            `${thing} ${make}`,
            category,
            between(1, counts.suppliers),
            prices[id]!,
            cost,
            chance(0.9) ? between(20, 9000) : null,
            details,
            endedOn,
        );
        for (const warehouse of ["Köln", "Łódź"]) {
            const quantity = endedOn ? 0 : Math.floor(roll() ** 3 * 300);
            addStock(id, warehouse, quantity, chance(0.85) ? momentOf(now - between(1, 90 * 24) * 3_600_000) : null);
        }
    }

    const addCustomer = inserter("customer", 8);
    const joined: number[] = [];
    for (let id = 1; id <= counts.customers; id++) {
        const { country, cities, given, family, join = " ", givenFirst } = pick(regions);
        const name = givenFirst ? `${pick(given)}${join}${pick(family)}` : `${pick(family)}${join}${pick(given)}`;
        // Times rise with the id in even steps, from three years ago for the first customer to
        // less than a day ago for the last. The search for `known` below relies on this order.
        joined[id] = now - Math.floor((years * 365 * day * (counts.customers - id + 1)) / counts.customers);
        // A referrer has a lower id and so joined earlier, which rules out circles.
        const referredBy = id > 20 && chance(0.2) ? between(1, id - 1) : null;
        const email = chance(0.9) ? `customer${id}@mail.example` : null;
        addCustomer(id, name, email, pick(cities), country, dateOf(joined[id]!), referredBy, chance(0.06) ? pick(notes) : null);
    }

    const addSale = inserter("sale", 6);
    const addInvoice = inserter("invoice", 7);
    const addLine = inserter("invoice_line", 6);
    const addPayment = inserter("payment", 5);
    let payments = 0;
    // Sales grow over time, and the first customers buy the most.
    const times = Array.from({ length: counts.sales }, () => now - Math.floor((1 - Math.sqrt(roll())) * years * 365 * day)).toSorted(
        (a, b) => a - b,
    );
    // The times are sorted, so ids rise with the time of the sale. The square root puts about
    // three quarters of the sales in the later half of the period.
    for (const [index, soldAt] of times.entries()) {
        const id = index + 1;
        // The highest id that had joined by then, so that nobody buys before joining. Index 0 is a
        // hole and never matches, because comparing undefined with a number is false.
        const known = joined.findLastIndex((time) => time <= soldAt);
        // The power favours low ids: with 600 known customers, a roll of 0.5 gives customer 198
        // instead of 300.
        const customer = Math.max(1, Math.ceil(known * roll() ** 1.6));
        const age = (now - soldAt) / day;
        const status = chance(0.03) ? "cancelled" : age < 4 && chance(0.8) ? "open" : chance(0.04) ? "returned" : "shipped";
        const shippedAt = status === "shipped" || status === "returned" ? Math.min(now, soldAt + between(3, 96) * 3_600_000) : null;
        addSale(
            id,
            customer,
            momentOf(soldAt),
            pick(["web", "web", "web", "shop", "phone"]),
            status,
            shippedAt === null ? null : momentOf(shippedAt),
        );
        // A cancelled sale gets no invoice. Invoices share the id of their sale, so their ids have
        // gaps.
        if (status === "cancelled") {
            continue;
        }
        const lines = Array.from({ length: Math.ceil(roll() ** 2 * 8) || 1 }, () => {
            const product = between(1, counts.products);
            // The discount is for the whole line, not for each piece: a quarter of the price after
            // dropping its cents, so 9.75 gives 9 / 4 = 2.25.
            return {
                product,
                quantity: between(1, 5),
                price: prices[product]!,
                discount: chance(0.12) ? Math.floor(prices[product]!) / 4 || null : null,
            };
        });
        // Exact, because the operands are multiples of 0.25, which floating-point numbers hold
        // without rounding.
        const total = lines.reduce((sum, { quantity, price, discount }) => sum + quantity * price - (discount ?? 0), 0);
        const isPaid = age > 45 ? chance(0.94) : chance(0.6);
        // Two payments, one, a partial one or none. For a total of 37.5, two payments are 18 and
        // 19.5, and a partial one is 12.
        const parts = isPaid
            ? chance(0.05) && total >= 2
                ? [Math.floor(total / 2), total - Math.floor(total / 2)]
                : [total]
            : chance(0.15)
              ? [Math.floor(total / 3)]
              : [];
        // A third of a total below 3 is rounded down to 0, which isn't a payment.
        const amounts = parts.filter((amount) => amount > 0);
        addInvoice(
            id,
            id,
            customer,
            dateOf(soldAt),
            dateOf(soldAt + 30 * day),
            total,
            amounts.reduce((sum, amount) => sum + amount, 0),
        );
        lines.forEach(({ product, quantity, price, discount }, at) => addLine(id, at + 1, product, quantity, price, discount));
        for (const amount of amounts) {
            addPayment(
                ++payments,
                id,
                dateOf(Math.min(now, soldAt + between(0, 40) * day)),
                amount,
                pick(["card", "transfer", "cash", "invoice"]),
            );
        }
    }
}

/** How long to wait for sessions that are writing, in milliseconds. */
const patience = 5000;

/** SQLite's codes for a file that it can't read: 11 for a damaged database, 26 for a file that isn't a database. */
const isUnreadable = (error: unknown): boolean => [11, 26].includes(((error as { errcode?: number }).errcode ?? 0) % 256);

function removeAll(database: DatabaseSyncInstance): void {
    // An underscore is a wildcard in LIKE, hence the escape. Indexes and triggers needn't be
    // listed, because they go with their table or view.
    const own = "type IN ('table', 'view') AND name NOT LIKE 'sqlite~_%' ESCAPE '~'";
    const objects = database.prepare(`SELECT type, name FROM sqlite_schema WHERE ${own}`).all() as { type: string; name: string }[];
    for (const { type, name } of objects) {
        database.exec(`DROP ${type} IF EXISTS ${quotedName("sqlite", name)}`);
    }
}

function makeIn(path: string, now: number): void {
    // With foreign keys not enforced, tables can be dropped in any order.
    const database = new DatabaseSync(path, { timeout: patience, enableForeignKeyConstraints: false });
    try {
        // Takes the write lock at once, so that waiting for another writer happens here. Other
        // sessions see the old contents until COMMIT.
        database.exec("BEGIN IMMEDIATE");
        removeAll(database);
        database.exec(schema);
        fill(database, now);
        database.exec("COMMIT; ANALYZE");
    } finally {
        // If an error came before COMMIT, closing rolls everything back, and the old contents
        // remain.
        database.close();
    }
}

/** Creates the sample and replaces whatever is in its file. Sessions that have it open see the new one. */
export function makeSampleShop(path: string, now: number): void {
    try {
        makeIn(path, now);
    } catch (error) {
        // Other errors, such as a lock that is held for too long, must not lead to deleting the
        // file. Extended codes count too: 267 % 256 is 11.
        if (!isUnreadable(error)) {
            throw error;
        }
        rmSync(path);
        makeIn(path, now);
    }
}
