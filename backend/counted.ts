/** Returns texts such as "1 row" or "3,000 rows". Irregular plurals have to be given. */
export const counted = (count: number, one = "row", several = `${one}s`): string =>
    `${count.toLocaleString("en")} ${count === 1 ? one : several}`;
