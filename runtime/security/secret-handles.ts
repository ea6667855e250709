/** The ids that a text names as `secret://<id>`, in order, once each. */
export function secretHandleIds(text: string): string[] {
  return [...new Set(text.match(/(?<=secret:\/\/)[\w-]{1,128}/g))];
}
