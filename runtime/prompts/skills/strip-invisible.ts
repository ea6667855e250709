const invisible =
  /[\u00ad\u061c\u115f\u1160\u180e\u200b-\u200f\u202a-\u202e\u2060-\u206f\u3164\ufeff\uffa0\ufff9-\ufffb\u{e0000}-\u{e007f}]|\u034f|[\u{e0100}-\u{e01ef}]/gu;
const selectorRun = /([\p{Extended_Pictographic}#*0-9]?)([\ufe00-\ufe0f]+)/gu;

/** Takes out the characters that a model reads and a person does not see. An emoji keeps its one selector. */
export function stripInvisible(given: string): { text: string; removed: number } {
  let removed = 0;
  const text = given
    .replace(invisible, () => {
      removed++;
      return '';
    })
    .replace(selectorRun, (whole, base: string, run: string) => {
      if (base && (run === '\ufe0e' || run === '\ufe0f')) return whole;
      removed += run.length;
      return base;
    });
  return { text, removed };
}
