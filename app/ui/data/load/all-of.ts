import type { Part } from '../../../../common/list-part.ts';

/** The whole of a list that doesn't grow with the company, such as one of some days. */
export async function allOf<Item>(read: (part: Part) => Promise<Item[]>, limit: number): Promise<Item[]> {
  const items = await read({ limit });
  for (let skip = limit; items.length === skip; skip += limit) items.push(...(await read({ limit, skip })));
  return items;
}
