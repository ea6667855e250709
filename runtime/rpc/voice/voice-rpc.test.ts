import { existsSync, mkdirSync, rmdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import type { Device } from '../../../common/records/device.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { gate } from '../../../fakes/model-server/steps.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { speechModelDir, speechModelUnpackDir } from '../../../machine/files/speech-model-places.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { toneWav } from '../../media/audio/audio.test-support.ts';
import { hearingCompany, transcriptions } from '../../media/hearing/hearing.test-support.ts';
import { planLoginProofText } from '../../media/hearing/plan-login-proofs.ts';
import { SpeechLimits } from '../../media/speech-limits.ts';
import { newKeyPair, rawPublicKey, signData } from '../../storage/devices/keys.ts';

test('a colleague has only their own fresh recording transcribed, once and one at a time', async () => {
  const { services, service, record } = await hearingCompany();
  const provider = await service();
  const { scope } = addColleague(services, { name: 'Pia' });
  const upload = async (hz: number) =>
    (await callMethod(services, 'files.upload', { name: 'a.wav', dataBase64: toneWav(hz).toString('base64') }, scope))
      .id;
  const hear = (fileId: string) =>
    callMethod(services, 'voice.transcribe', { fileId }, scope).then(({ text }) => text, errorText);
  const notYours = 'Only your own recording from just now can be transcribed, once.';
  const [first, second] = [await upload(500), await upload(600)];

  expect(await hear((await record()).id)).toBe(notYours);
  provider.answer(transcriptions, { status: 429 });
  expect(await hear(first)).toContain('limit was reached');
  expect(await Promise.all([first.toUpperCase(), second].map(hear))).toEqual([
    'Hello there.',
    'Your last recording is still being transcribed. Try again in a moment.',
  ]);
  expect(await hear(first)).toBe(notYours);
  services.clock.advance(11 * minuteMs);
  expect(await hear(second)).toBe(notYours);
});

test('at most eight colleagues wait for a transcription', async () => {
  const [limits, held] = [new SpeechLimits(), gate()];
  const hearings = Array.from({ length: 9 }, (_, person) => limits.hear(`${person}`, () => held.wait).catch(errorText));
  held.open();
  expect((await Promise.all(hearings)).slice(7)).toEqual([undefined, expect.stringContaining('Many recordings')]);
});

test("the plan's login goes only to the person's own phone, for a fresh proof, and only while it lasts", async () => {
  const { services, signIn, renewBy } = await hearingCompany();
  const now = services.clock.now();
  const tokenUntil = (at: number) => `head.${toBase64Url(Buffer.from(JSON.stringify({ exp: at / 1000 })))}.mark`;
  const writeToken = signIn();
  writeToken(tokenUntil(now + 30_000));
  const keys = newKeyPair();
  const pair = (fields: Partial<Device> = {}) =>
    services.pcs.store.upsert({
      id: callers.phone.deviceId,
      name: 'Phone',
      kind: 'phone',
      role: 'client',
      fingerprint: 'f',
      addresses: [],
      caps: {},
      status: 'online',
      self: false,
      publicKey: toBase64Url(rawPublicKey(keys.publicKey)),
      ...fields,
    });
  const ask = (at: number, scope: CallerScope = callers.phone, key = keys.privateKey) => {
    const { deviceId } = scope.kind === 'device' ? scope : callers.phone;
    const proof = toBase64Url(signData(key, Buffer.from(planLoginProofText(deviceId, at))));
    return callMethod(services, 'voice.planLogin', { at, proof, language: 'de-AT' }, scope).catch(errorText);
  };
  const refused = expect.stringContaining("only to the person's own Android phone");

  pair({ kind: 'browser' });
  expect(await ask(now)).toEqual(refused);
  pair();
  const asked = [ask(now - 6 * minuteMs), ask(now, callers.window), ask(now, callers.phone, newKeyPair().privateKey)];
  expect(await Promise.all(asked)).toEqual(Array(3).fill(refused));
  renewBy(() => {});
  expect([await ask(now), await ask(now)]).toEqual(['The ChatGPT plan login here has expired.', refused]);
  const expiresAt = now + hourMs;
  renewBy(() => writeToken(tokenUntil(expiresAt)));
  expect(await ask(now + 1)).toEqual({
    token: tokenUntil(expiresAt),
    accountId: 'chatgpt-1',
    expiresAt,
    language: 'de',
  });
  const { id: personId } = services.people.save({ name: 'Ann' });
  pair({ id: 'dev_phone002', fingerprint: 'g', personId });
  expect(await ask(now + 2, { ...callers.phone, deviceId: 'dev_phone002' })).toEqual(refused);
});

test('a removed speech model is no longer the chosen one; one that is being unpacked stays', async () => {
  const services = await testServices();
  const id = 'canary-180m-flash-int8';
  const folder = speechModelDir(services.paths.data, { id });
  const unpacking = speechModelUnpackDir(services.paths.data, { id });
  for (const place of [folder, unpacking]) mkdirSync(place, { recursive: true });
  services.settings.update({ voice: { localStt: id } });
  const remove = (id: string) => callMethod(services, 'voice.removeLocal', { id });
  await expect(remove('../..')).rejects.toThrow('a local speech model id');
  await expect(remove(id)).rejects.toThrow('still being downloaded');
  rmdirSync(unpacking);
  await remove(id);
  expect([existsSync(folder), services.settings.get().voice.localStt]).toEqual([false, '']);
});
