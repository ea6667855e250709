// How a text file is encoded, by its bytes alone. Spreadsheets and older programs write in whatever the PC's language had.

import { attempt } from '../attempt.ts';

export type TextEncoding = string;

const sampleBytes = 16 * 1024;

interface Alphabet {
  encoding: TextEncoding;
  /** What words of its languages never look like. */
  unlike: RegExp;
  /** Language by language, the letters beyond ASCII: a word has those of one language. */
  languages: string[];
}

/** Such a word has plain letters, too, and some stand beside certain others alone: "Gdañsk" is "Gdańsk". */
const latin = /^[^a-z]{3,}$|õ[^e]|ñ(?![aeiouáéíóú])|è[aeiou]|[aeu]ò|œ[^ui]|.[¿¡]|[ºª].|[£½¼¾][a-z]|[a-z][½¼¾]/i;
/** No word is in two scripts, but signs may stand beside one. */
const letterBeside = /[a-zA-Z]/;
const sign = /^[a-z]+[^a-z]$|^[a-z]*[^a-z][a-z]+$/i;

/** Most share their bytes with others. Of those that fit as well, the first counts. */
const alphabets: Alphabet[] = [
  {
    encoding: 'windows-1252',
    unlike: latin,
    languages: ['äöüß', '°§µ©£½¼¾', 'àâæçéèêëîïôœùûüÿ', 'áéíñóúü¿¡ºª', 'àáâãçéêíóôõúüºª', 'àèéìíïòóùç', 'åäöæøéü'],
  },
  { encoding: 'windows-1254', unlike: latin, languages: ['çğıi\u0307öşüâîû'] },
  {
    encoding: 'windows-1250',
    unlike: latin,
    languages: ['ąćęłńóśźż', 'áčďéěíňóřšťúůýž', 'áäčďéíĺľňóôŕšťúýž', 'áéíóöőúüű', 'čćđšž', 'ăâîşţ'],
  },
  { encoding: 'windows-1252', unlike: latin, languages: ['áæéíðóöþúý'] },
  { encoding: 'windows-1257', unlike: latin, languages: ['ąčęėįšųūž', 'āčēģīķļņšūž'] },
  {
    encoding: 'windows-1253',
    // Every longer word has an accent.
    unlike: /[a-zA-Z]|ς.|.[ΆΈΉΊΌΎΏ]|^[^άέήίόύώΆΈΉΊΌΎΏ]*[α-ω][^άέήίόύώ]+$/,
    languages: ['αάβγδεέζηήθιίκλμνξοόπρσςτυύφχωώϊϋ'],
  },
  { encoding: 'windows-1255', unlike: /[a-zA-Z]|[ךםןףץ]./, languages: ['אבגדהוזחטיכךלמםנןסעפףצץקרשת'] },
  { encoding: 'windows-1256', unlike: /[a-zA-Z]|[ةى]./, languages: ['اأإآبتةثجحخدذرزسشصضطظعغفقكلمنهويىئءؤپچژگک'] },
  { encoding: 'windows-1251', unlike: letterBeside, languages: ['абвгдеёжзийклмнопрстуфхцчшщъыьэюяіїєґў'] },
];

/** The signs of everyday, which stand in rows of their own there: the first and the last lead, and the first and the last trail. */
const signRows: [encoding: TextEncoding, rows: [number, number], trails: [number, number]][] = [
  ['shift_jis', [0x81, 0x97], [0x40, 0xfc]],
  ['euc-kr', [0xb0, 0xc8], [0xa1, 0xfe]],
  ['gb18030', [0xb0, 0xd7], [0xa1, 0xfe]],
  ['big5', [0xa4, 0xc6], [0x40, 0xfe]],
];

const thai: Alphabet = {
  encoding: 'windows-874',
  unlike: /[a-z]|(?:^|[เแโใไ])[ะ-ู็-์]|[เแโใไ]$|^[ก-ฮ]{4,}$/i,
  languages: ['กขคฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลวศษสหฬอฮฯะัาำิีึืฺุูเแโใไๅๆ็่้๊๋์'],
};

/** Between words of any language. Quotes and dashes have bytes that begin signs in Japanese: they count beside plain letters alone. */
const between = /[\0-@[-`{-\x7f\s、。，：；！？（）「」]+|(?<=[a-z])[’–—]/i;
const around = /^[„“‘‚’«»–—…€]+|[“”‘’«»–—…€]+$/g;

let known: { encoding: TextEncoding; unlike: RegExp; languages: Set<string>[] }[] | undefined;

/** Nothing for bytes that are no text. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  const head = bytes.subarray(0, 8192);
  if (head.includes(0)) return undefined;
  const text = attempt(() => new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true }));
  // The only letter beyond ASCII may end the file: "Café".
  const endsOld = (bytes.at(-1) ?? 0) > 0x7f && !/[^\0-\x7f]/.test(text ?? '');
  if (text !== undefined && !endsOld) return 'utf-8';
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(first, first + sampleBytes);
  if (!endsOld && isBrokenUtf8(sample)) return 'utf-8';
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
  known ??= [...alphabets, ...signRows.map(signsOf), thai].map((one) => ({
    ...one,
    languages: one.languages.map((letters) => new Set(letters)),
  }));
  let best = { share: 0.5, encoding: 'windows-1252' };
  for (const { encoding, unlike, languages } of known) {
    const words = decode(sample, encoding)
      .split(between)
      .map((word) => word.replace(around, ''))
      .filter((word) => /[^\0-\x7f]/.test(word));
    const fitting = words
      .filter((word) => !unlike.test(word) && !/\p{Ll}\p{Lu}/u.test(word))
      .reduce((sum, word) => sum + Math.max(...languages.map((letters) => shareIn(letters, word))), 0);
    if (fitting / words.length > best.share) best = { share: fitting / words.length, encoding };
  }
  return best.encoding;
}

/** Of an alphabet, a word has all letters or it is of another one; of thousands of signs, some are rare. */
function shareIn(letters: Set<string>, word: string): number {
  const own = [...word.toLowerCase()].filter((char) => char > '\x7f');
  const share = own.filter((char) => letters.has(char)).length / own.length;
  return letters.size > 100 ? share : Math.floor(share);
}

function signsOf([encoding, [first, last], [from, to]]: (typeof signRows)[number]): Alphabet {
  const pairs: number[] = [];
  for (let lead = first; lead <= last; lead++) for (let trail = from; trail <= to; trail++) pairs.push(lead, trail);
  const signs = decode(Uint8Array.from(pairs), encoding).replaceAll('\uFFFD', '');
  return { encoding, unlike: sign, languages: [signs] };
}

function decode(bytes: Uint8Array, encoding: TextEncoding): string {
  const text = new TextDecoder(encoding).decode(bytes, { stream: true });
  if (encoding !== 'windows-1252') return text;
  // Node 20 gives Latin-1, whose control characters are these signs in Turkish as well.
  return text.replace(/[\x80-\x9f]/g, (char) => decode(Uint8Array.of(char.charCodeAt(0)), 'windows-1254'));
}
