import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../../../../common/errors.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import type { EngineEvent } from '../../../engines/contract/engine-event.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import { aWindow } from '../../../models/accounts/account.test-support.ts';
import { sample } from '../../samples.test-support.ts';
import { madePicture, makingCompany } from '../making.test-support.ts';
import { planImage, readPlanImage } from './plan-image.ts';

const thread = '0199aaaa-0000-7000-8000-000000000001';
const start = (name: string): EngineEvent => ({ type: 'tool_start', callId: name, name, args: {}, own: true });
const imageMade: EngineEvent[] = [
  start('exec'),
  start('image_generation'),
  { type: 'tool_end', callId: 'image_generation', ok: true },
];
const planUsedUp: EngineEvent = { type: 'limits', limits: { readAt: 4e12, windows: [aWindow('5h', 100, 4e12)] } };

test.each<[string, EngineEvent[], Partial<EngineResult>, string, boolean]>([
  ['a picture', imageMade, madePicture, 'codex:raze-10', false],
  ['a command', [start('shell')], madePicture, 'Codex started a command', true],
  [
    'a command after the picture',
    [...imageMade, start('shell')],
    { ...madePicture, stop: 'interrupted' },
    'codex:raze-10',
    true,
  ],
  ['paid use', [planUsedUp], { stop: 'interrupted' }, 'this image generation cannot continue', true],
  [
    'paid use after the picture',
    [...imageMade, planUsedUp],
    { ...madePicture, stop: 'interrupted' },
    'codex:raze-10',
    true,
  ],
  ['a limit', [], { stop: 'limit' }, "The ChatGPT plan's usage limit is reached", false],
])('a turn with %s ends as it must, and its thread is deleted', async (_, events, result, outcome, isCut) => {
  const { services, codex, signInToCodex } = await makingCompany();
  const account = await signInToCodex();
  services.settings.update({ routing: { allowPaidFallback: false } });
  const saved = join(account.home!, 'generated_images', thread);
  mkdirSync(saved, { recursive: true });
  codex.play = async ({ onEvent }) => {
    for (const event of events) onEvent(event);
    return { ...result, session: { ref: thread, generation: 1 } };
  };
  const made = planImage(services, account, { prompt: 'A fox', size: '1024x1536' });
  expect(await made.then(({ model }) => model, errorText)).toContain(outcome);
  expect(codex.turns).toMatchObject([
    {
      signal: { aborted: isCut },
      input: [{ text: expect.stringContaining('portrait, 1024x1536 pixels. Prompt: A fox') }],
    },
  ]);
  expect([codex.deleted, existsSync(saved)]).toEqual([[thread], false]);
});

test('a saved picture is read only from the folder for them', async () => {
  const home = tempFolder();
  const folder = join(home, 'generated_images');
  mkdirSync(folder);
  for (const place of [home, folder]) writeFileSync(join(place, 'a.png'), sample('picture.png'));
  symlinkSync(join(home, 'a.png'), join(folder, 'link.png'));
  expect(await readPlanImage({ path: `${folder}/a.png` }, folder)).toEqual(sample('picture.png'));
  for (const name of ['../a.png', 'link.png']) {
    await expect(readPlanImage({ path: `${folder}/${name}` }, folder)).rejects.toThrow('where it is not read');
  }
});
