/** "[checked] [required]": what the browser says of an element's state. */
export function stateMarks(properties: ReadonlyMap<string, unknown>): string {
  const get = (name: string) => properties.get(name);
  const isOn = (name: string) => get(name) === true || get(name) === 'true';
  const mixed = (name: string) => (get(name) === 'mixed' ? `[${name}=mixed]` : isOn(name) && `[${name}]`);
  const plain = (name: string) => get(name) === true && `[${name}]`;
  const marks = [
    mixed('checked'),
    mixed('pressed'),
    plain('selected'),
    get('expanded') !== undefined && (isOn('expanded') ? '[expanded]' : '[expanded=false]'),
    typeof get('level') === 'number' && `[level=${get('level')}]`,
    ...['disabled', 'required', 'readonly'].map(plain),
    ![undefined, false, 'false'].includes(get('invalid') as never) && '[invalid]',
    ...['focused', 'modal'].map(plain),
  ];
  return marks.filter(Boolean).join(' ');
}
