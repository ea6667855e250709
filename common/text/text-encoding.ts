// How a text file is encoded, by its bytes alone. Spreadsheets and older programs write in whatever the PC's language had.

export type TextEncoding = string;

import { attempt } from '../attempt.ts';

const sampleBytes = 16 * 1024;

/**
 * The letters beyond ASCII by which a language is known, language by language: most share their bytes with those of others,
 * and the first that fits best counts. Of whole alphabets only the frequent letters are told.
 */
const alphabets: [encoding: TextEncoding, letters: string][] = [
  ['windows-1252', 'äöüß'],
  ['windows-1252', 'àâæçéèêëîïôœùûüÿ'],
  ['windows-1252', 'áéíñóúü¿¡ºª£'],
  ['windows-1252', 'àáâãçéêíóôõúü'],
  ['windows-1252', 'àèéìíòóù'],
  ['windows-1252', 'åäöæøéü'],
  ['windows-1250', 'ąćęłńóśźż'],
  ['windows-1254', 'çğıi̇öşüâîû'],
  ['windows-1250', 'áčďéěíňóřšťúůýž'],
  ['windows-1250', 'áäčďéíĺľňóôŕšťúýž'],
  ['windows-1250', 'áéíóöőúüű'],
  ['windows-1250', 'čćđšž'],
  ['windows-1250', 'ăâîşţ'],
  ['windows-1252', 'áæéíðóöþúý'],
  ['windows-1257', 'ąčęėįšųūž'],
  ['windows-1257', 'āčēģīķļņšūž'],
  ['windows-1256', 'اأإآبتةجحخدذرسشصضطعغفقكلمنهويىئء،'],
  ['windows-1251', 'оеаинтсрвлкмдпуяыьзбгчйіїє'],
  ['windows-1255', 'אבגדהוזחטיכךלמםנןסעפףצץקרשת'],
  ['windows-1253', 'αάβγδεέζηήθιίκλμνξοόπρσςτυύφχωώ'],
];

/** The signs of everyday, which stand in rows of their own there: the first and the last lead, and the first and the last trail. */
const signRows: [encoding: TextEncoding, rows: [number, number], trails: [number, number]][] = [
  ['shift_jis', [0x81, 0x97], [0x40, 0xfc]],
  ['euc-kr', [0xb0, 0xc8], [0xa1, 0xfe]],
  ['gb18030', [0xb0, 0xd7], [0xa1, 0xfe]],
  ['big5', [0xa4, 0xc6], [0x40, 0xfe]],
];

const thai: [TextEncoding, string] = ['windows-874', 'กขคงจชซญณดตถทธนบปผพฟภมยรลวศษสหอะัาำิีึืุูเแโใไ็่้์'];

/** They stand in texts of any language, so they tell a little less than a letter. */
const anySigns = /[\s€„“”‚‘’–—…«»°§·•®©™、。，：；！？（）]/;

let known: [TextEncoding, Set<string>][] | undefined;

/** Nothing for bytes that are no text. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  const head = bytes.subarray(0, 8192);
  if (head.includes(0)) return undefined;
  if (attempt(() => new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })) !== undefined)
    return 'utf-8';
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(first, first + sampleBytes);
  if (isBrokenUtf8(sample)) return 'utf-8';
  return head.some(isControl) ? undefined : oldEncodingOf(sample);
}

/** Most of its letters read well. */
function isBrokenUtf8(sample: Uint8Array): boolean {
  const foreign = decode(sample, 'utf-8').match(/[^\0-\x7f]/gu) ?? [];
  return 2 * foreign.filter((char) => char === '\uFFFD').length <= foreign.length;
}

/** None that a terminal or an old program writes into a text. */
function isControl(byte: number): boolean {
  return byte < 0x07 || (byte > 0x0d && byte < 0x20 && byte !== 0x1a && byte !== 0x1b);
}

function oldEncodingOf(sample: Uint8Array): TextEncoding {
  known ??= [...alphabets, ...signRows.map(signsOf), thai].map(([encoding, letters]) => [encoding, new Set(letters)]);
  let best = { share: 0.5, encoding: 'windows-1252' };
  for (const [encoding, letters] of known) {
    const foreign = [...decode(sample, encoding).toLowerCase()].filter((char) => char > '\x7f');
    const fitting = foreign.reduce((sum, char) => sum + (letters.has(char) ? 1 : anySigns.test(char) ? 0.9 : 0), 0);
    if (fitting / foreign.length > best.share) best = { share: fitting / foreign.length, encoding };
  }
  return best.encoding;
}

function signsOf([encoding, [first, last], [from, to]]: (typeof signRows)[number]): [TextEncoding, string] {
  const pairs: number[] = [];
  for (let lead = first; lead <= last; lead++) for (let trail = from; trail <= to; trail++) pairs.push(lead, trail);
  return [encoding, decode(Uint8Array.from(pairs), encoding).replaceAll('\uFFFD', '')];
}

function decode(bytes: Uint8Array, encoding: TextEncoding): string {
  return new TextDecoder(encoding).decode(bytes, { stream: true });
}
