/** What a key of Windows' list is called on X11. Letters and digits have their own code there too. */
const named: Record<number, number> = {
  8: 0xff08,
  9: 0xff09,
  13: 0xff0d,
  16: 0xffe1,
  17: 0xffe3,
  18: 0xffe9,
  19: 0xff13,
  20: 0xffe5,
  27: 0xff1b,
  32: 0x20,
  33: 0xff55,
  34: 0xff56,
  35: 0xff57,
  36: 0xff50,
  37: 0xff51,
  38: 0xff52,
  39: 0xff53,
  40: 0xff54,
  44: 0xff61,
  45: 0xff63,
  46: 0xffff,
  91: 0xffeb,
  93: 0xff67,
  106: 0xffaa,
  107: 0xffab,
  109: 0xffad,
  110: 0xffae,
  111: 0xffaf,
  144: 0xff7f,
  145: 0xff14,
  173: 0x1008ff12,
  174: 0x1008ff11,
  175: 0x1008ff13,
  176: 0x1008ff17,
  177: 0x1008ff16,
  178: 0x1008ff15,
  179: 0x1008ff14,
  186: 0x3b,
  187: 0x3d,
  188: 0x2c,
  189: 0x2d,
  190: 0x2e,
  191: 0x2f,
  192: 0x60,
  219: 0x5b,
  220: 0x5c,
  221: 0x5d,
  222: 0x27,
};
const [firstDigitPad, firstFunction] = [96, 112];

export function symbolOfKey(code: number): number | undefined {
  if (code >= 48 && code <= 57) return code;
  if (code >= 65 && code <= 90) return code + 32;
  if (code >= firstDigitPad && code < firstDigitPad + 10) return 0xffb0 + code - firstDigitPad;
  if (code >= firstFunction && code < firstFunction + 24) return 0xffbe + code - firstFunction;
  return named[code];
}

export function symbolOfCharacter(character: string): number {
  if (character === '\n') return 0xff0d;
  if (character === '\t') return 0xff09;
  const code = character.codePointAt(0) ?? 0;
  return code >= 0x20 && code < 0x100 ? code : 0x1000000 | code;
}
