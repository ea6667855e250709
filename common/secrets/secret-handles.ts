/** The ids that a text names as `secret://<id>`, in order, once each. */
export function secretHandleIds(text: string): string[] {
  return [...new Set(text.match(/(?<=secret:\/\/)[\w-]{1,128}/g))];
}

/** The name by which agents use a secret, and the mark that stands where its value stood. */
export function secretHandle(id: string): string {
  return `secret://${id}`;
}

/** Global: use it with `matchAll`, `replace` or `split`. */
export const secretHandlePattern = /secret:\/\/[\w-]{1,128}/g;

/** The id of a handle that stands alone; anything else is no handle. */
export function secretIdOf(text: string | undefined): string | undefined {
  return /^secret:\/\/([\w-]+)$/.exec(text?.trim() ?? '')?.[1];
}
