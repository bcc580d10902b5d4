/*
 * Checks withLookalikes from both sides: hidden and lookalike characters must come back as visible
 * codes, and ordinary text in several scripts must come back unchanged.
 */
import { expect, test } from "vitest";
import { withLookalikes } from "./seenText.ts";

// The curly double quotes are replaced because the same text has a straight one that they could
// seem to close.
test.each([
    ["drop table \u043Erders", "drop table ⟨U+043E⟩rders"],
    ["drop table \u0441\u043E\u0440\u0443", "drop table ⟨U+0441⟩⟨U+043E⟩⟨U+0440⟩⟨U+0443⟩"],
    ["where note <> 'x\u02BC and n = \u02BC5'", "where note <> 'x⟨U+02BC⟩ and n = ⟨U+02BC⟩5'"],
    ['where note <> "x\u201D and n = \u201C5"', 'where note <> "x⟨U+201D⟩ and n = ⟨U+201C⟩5"'],
    ["where n =\u0338 5", "where n =⟨U+0338⟩ 5"],
    ["delete from a\u200Bb", "delete from a⟨U+200B⟩b"],
    ["update \uD835\uDC1A set n = 1", "update ⟨U+1D41A⟩ set n = 1"],
])("hidden and lookalike characters in %j are shown", (text, shown) => expect(withLookalikes(text)).toBe(shown));

// Curly double quotes stay here, as no straight one is present.
test.each([
    "select 'It\u2019s here', \u201Cyes\u201D, cafe\u0301, é, ß, 'ısı'",
    "update заказы set сумма = 5 where id_клиента = 7 and тип = 'а'",
    "select Δt, μs, kΩ from werte where λ > 0",
    "select 名前, '東京ＡＢＣ', 'नमस्ते', 'שלום' from t",
])("%j is shown unchanged", (text) => expect(withLookalikes(text)).toBe(text));
