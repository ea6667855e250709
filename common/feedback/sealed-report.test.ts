import { expect, test } from 'vitest';
import { newTeamKeyPair, openSealed, sealReport, teamPublicKey } from './sealed-report.ts';

const damaged = 'This report could not be opened: it is damaged or sealed for another key.';
const bytes = (text: string) => new Uint8Array(Buffer.from(text));

test('a letter that was sealed elsewhere opens', async () => {
  const letter = 'T1RCMcXN9fJMuHLklaStLjvW/yKMA7H4Nlo0BfG8p3sVo5ZAPvbfWkmztBObxvMS8jOMZxYKsfZ0wsPToHqF/v82k0Q3+ko=';
  const opened = await openSealed(
    'kLiYPWPkfeYhjaqy_3Y6Fa8lqU7m9OXqeLS4A0ImN2M',
    new Uint8Array(Buffer.from(letter, 'base64')),
  );
  expect(Buffer.from(opened).toString()).toBe('Grüße');
});

test('only the team opens a sealed report, and only whole', async () => {
  const { publicKey, privateKey } = await newTeamKeyPair();
  expect(await teamPublicKey(privateKey)).toBe(publicKey);
  const [sealed, again] = [await sealReport(publicKey, bytes('hush')), await sealReport(publicKey, bytes('hush'))];
  expect(sealed).not.toEqual(again);
  expect(await openSealed(privateKey, again)).toEqual(bytes('hush'));
  expect(await openSealed(privateKey, await sealReport(publicKey, bytes('')))).toEqual(bytes(''));

  await expect(openSealed((await newTeamKeyPair()).privateKey, sealed)).rejects.toThrow(damaged);
  await expect(openSealed(privateKey, sealed.subarray(0, 63))).rejects.toThrow(damaged);
  for (const at of [0, 4, 36, 48, sealed.length - 1]) {
    const changed = Uint8Array.from(sealed, (byte, index) => (index === at ? byte ^ 1 : byte));
    await expect(openSealed(privateKey, changed)).rejects.toThrow(damaged);
  }
});

test.each([`${'A'.repeat(43)}=`, `+${'A'.repeat(42)}`, 'A'.repeat(43)])('%s is no key to seal to', async (key) => {
  await expect(sealReport(key, bytes('x'))).rejects.toThrow('The public key is not a 32-byte base64url X25519 key.');
});
