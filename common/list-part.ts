// A list that grows is read in parts. Whoever shows a part asks for one more than it shows, which tells whether the list
// goes on. What is cut on its way to an agent or a person stands in `portion.ts`.

/** Which part of a list is read: so many, behind those that were read before. */
export interface Part {
  limit: number;
  skip?: number;
}

export interface ListPart<Item> {
  items: Item[];
  /** The list goes on behind them. */
  more: boolean;
}

/** `found` may hold more than is shown. */
export function listPart<Item>(found: readonly Item[], max: number): ListPart<Item> {
  return { items: found.slice(0, max), more: found.length > max };
}
