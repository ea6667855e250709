/** Of the keys that write nothing, by the number of their symbol. */
const named: Record<number, string> = {
  65288: 'Backspace',
  65289: 'Tab',
  65056: 'Tab',
  65293: 'Enter',
  65421: 'Enter',
  65307: 'Escape',
  65360: 'Home',
  65361: 'ArrowLeft',
  65362: 'ArrowUp',
  65363: 'ArrowRight',
  65364: 'ArrowDown',
  65365: 'PageUp',
  65366: 'PageDown',
  65367: 'End',
  65379: 'Insert',
  65535: 'Delete',
};
const firstFunction = 0xffbe;
const numberPad = { first: 0xffaa, last: 0xffb9, offset: 0xff80 };

/** As web pages call a key, from the symbols on it. What a shortcut is named after are the Latin ones, in any script. */
export function keyName(symbols: number[], hasShift: boolean): string {
  const latin = symbols.findIndex((symbol) => symbol > 0x20 && symbol < 0x7f);
  const at = Math.max(0, latin - (latin % 2)) + (hasShift ? 1 : 0);
  const symbol = symbols[at] || symbols[at - 1] || 0;
  const name = named[symbol];
  if (name) return name;
  if (symbol >= firstFunction && symbol < firstFunction + 24) return `F${symbol - firstFunction + 1}`;
  if (symbol >= numberPad.first && symbol <= numberPad.last) return String.fromCharCode(symbol - numberPad.offset);
  return symbol > 0 && symbol < 0x100 ? String.fromCharCode(symbol) : 'Unidentified';
}
