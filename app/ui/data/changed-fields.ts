/**
 * What the person changed in a form over a stored record since it was `opened`. Nothing else may be sent: the rest can
 * have changed meanwhile, in another window, on another device or by somebody else.
 */
export function changedFields<Form extends object>(opened: Form, form: Form): Partial<Form> {
  const before = new Map<string, unknown>(Object.entries(opened));
  const changed = Object.entries(form).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(before.get(key)),
  );
  return Object.fromEntries(changed) as Partial<Form>;
}
