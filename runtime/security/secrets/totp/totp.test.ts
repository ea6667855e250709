import { expect, test } from 'vitest';
import { findTotpKeys, totpKeyTexts } from './find-totp-keys.ts';
import { totpCode } from './totp-code.ts';
import { otpauthUrl, parseTotpKey, readTotpStored, totpStoredText } from './totp-key.ts';

const key = 'JBSWY3DPEHPK3PXP';

test.each([
  ['SHA1', 20, '07081804'],
  ['SHA256', 32, '68084774'],
  ['SHA512', 64, '25091201'],
] as const)('gives the published code for %s', (algorithm, length, code) => {
  const params = {
    key: Buffer.from('1234567890'.repeat(7).slice(0, length)),
    base32: '',
    algorithm,
    digits: 8,
    period: 30,
  };
  expect(totpCode(params, 1_111_111_109_000)).toEqual({ code, remainingMs: 1000 });
});

test('reads pasted keys and links, and its own stored form and link again', () => {
  expect(parseTotpKey('gezd gnbv gy3t qojq=')).toMatchObject({
    key: new TextEncoder().encode('1234567890'),
    digits: 6,
  });
  const params = parseTotpKey(`OTPAUTH://TOTP/Shop:ada?secret=${key}&algorithm=sha-256&digits=8&period=60`);
  expect(totpStoredText(params)).toBe(`{"k":"${key}","a":"SHA256","d":8,"p":60}`);
  expect(parseTotpKey(otpauthUrl(readTotpStored(totpStoredText(params))))).toEqual(params);
});

test.each([
  [`otpauth://hotp/x?secret=${key}`, 'time-based'],
  ['otpauth://totp/x', 'not a valid'],
  [`otpauth://totp/x?secret=${key}&algorithm=MD5`, 'algorithms'],
  [`otpauth://totp/x?secret=${key}&digits=9`, '8-digit'],
  [`otpauth://totp/x?secret=${key}&period=5`, 'periods'],
  [`${key}1`, 'uses only'],
  ['ABCD', '16 to 128'],
])('refuses %s', (text, why) => expect(() => parseTotpKey(text)).toThrow(why));

test('finds bare keys only where two-factor is spoken of, and takes no words for one', () => {
  const page = 'Key: JBSW Y3DP EHPK 3PXP. Then, open your auth tool. ABCDEFGHIJKLMNOPQ';
  const found = (text: string, context?: string) => findTotpKeys(text, context).map(({ base32 }) => base32);
  expect([found(page), found(page, 'Can’t scan it?'), found(`(otpauth://totp/x?secret=${key})`)]).toEqual([
    [],
    [key],
    [key],
  ]);
  expect(totpKeyTexts(page, 'authenticator')).toEqual(['JBSW Y3DP EHPK 3PXP', 'ABCDEFGHIJKLMNOPQ']);
});
