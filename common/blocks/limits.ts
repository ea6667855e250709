export const uiLimits = {
  uiJsonBytes: 64 * 1024,
  appHtmlBytes: 256 * 1024,
  /** Of one message of a mini-app: its state, an event or its answer. */
  appMessageBytes: 64 * 1024,
  blocksPerMessage: 12,
  tableRows: 200,
  chartPoints: 2000,
  choiceOptions: 8,
  liveAppFrames: 3,
  mermaidChars: 8000,
} as const;

export function utf8Bytes(text: string): number {
  let bytes = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    const startsPair = unit >= 0xd800 && unit < 0xdc00;
    bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : startsPair ? 4 : 3;
    if (startsPair) at++;
  }
  return bytes;
}
