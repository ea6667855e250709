import type { Page } from 'playwright-core';
import { endOfTurnModel } from '../common/models/helper-speech-models.ts';
import { pcm16Wav } from '../common/sound/wav.ts';
import { firstChat } from '../tests/page/chat-page.ts';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../tests/support/speech-models.ts';
import { medianTime, percentile, report } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';

declare const converse: (spokenBlocks: number) => Promise<number>;

const rounds = 5;

/** The microphone's blocks come from the bench, at the pace of speech. */
const playMicrophone = `AudioWorkletNode = class extends AudioWorkletNode {
  constructor(...given) { super(...given); window.tap = this.port; }
};
const start = AudioBufferSourceNode.prototype.start;
AudioBufferSourceNode.prototype.start = function (...times) { window.sounds?.(performance.now()); start.apply(this, times); };
converse = async (spokenBlocks) => {
  window.hear = tap.onmessage ?? hear;
  tap.onmessage = null;
  let answered;
  const sounded = new Promise((resolve) => (window.sounds = resolve)).then((at) => (answered = at));
  const begun = performance.now();
  let ended = 0;
  for (let block = 0; !answered; block++) {
    while (performance.now() < begun + block * 32) await new Promise((resolve) => setTimeout(resolve, 1));
    const level = block < spokenBlocks ? 0.2 : 0;
    if (level) ended = performance.now();
    hear({ data: Float32Array.from({ length: 512 }, (_, at) => level * Math.sin((block * 512 + at) / 12)) });
  }
  return answered - ended;
};`;

/** A conversation by the free voice, with a recogniser, a model and a voice that take no time. */
export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    for (const knowsTurns of [true, false]) {
      await withFolder(async (data) => {
        for (const model of [canary, voiceModel]) plantModel(data, model);
        if (knowsTurns) plantModel(data, endOfTurnModel, sureModel());
        const env = { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine };
        const measure = async (runtime: RuntimeProcess) => {
          const page = await browser.newPage();
          await page.addInitScript(playMicrophone);
          await startTalk(page, runtime);
          const waits: number[] = [];
          for (let round = 0; round < rounds; round++) {
            // Words that the agent has just said itself would count as its echo, so each line is longer than the last.
            waits.push(await page.evaluate((blocks) => converse(blocks), 40 + round * 47));
            await listens(page);
          }
          const label = `from the last word to the answer, ${knowsTurns ? 'with' : 'without'} a turn model`;
          report(
            'ms',
            { label, value: percentile(waits, 50) },
            { label: 'bare recogniser and voice', value: await bare(runtime) },
          );
        };
        await withRuntimeOn(data, measure, { env });
      });
    }
  } finally {
    await browser.close();
  }
}

async function startTalk(page: Page, runtime: RuntimeProcess): Promise<void> {
  const voice = { localStt: canary, localTts: voiceModel };
  await runtime.call('settings.update', { onboarding: { step: 'done' }, voice, routing: { stt: 'local' } });
  const { chatId } = await firstChat(runtime);
  await page.goto(`${runtime.url}/#/chat/${chatId}?token=${runtime.token}`);
  await page.getByRole('button', { name: 'Call', exact: true }).click();
  await page.getByRole('button', { name: 'Call Manager' }).click();
  await listens(page);
  // The models of the turns load beside it.
  await page.waitForTimeout(3000);
}

async function listens(page: Page): Promise<void> {
  await page.getByText('Listening', { exact: false }).waitFor();
}

function bare(runtime: RuntimeProcess): Promise<number> {
  return medianTime(rounds, async (round) => {
    const sound = pcm16Wav([new Uint8Array(40_000).fill(round + 1)]);
    const dataBase64 = Buffer.from(sound).toString('base64');
    const { id: fileId } = await runtime.call('files.upload', { name: 'a.wav', dataBase64 });
    await runtime.call('voice.transcribe', { fileId });
    await runtime.call('voice.speak', { text: `Answer ${round}.` });
  });
}

/** A model file that gives 1 for whatever it is asked. */
function sureModel(): Buffer {
  const bytes = (field: number, value: string | Buffer) => {
    const content = Buffer.from(value);
    return Buffer.concat([Buffer.from([field * 8 + 2, content.length]), content]);
  };
  const number = (field: number, value: number) => Buffer.from([field * 8, value]);
  const one = Buffer.concat([number(1, 1), number(2, 1), bytes(9, Buffer.from(new Float32Array([1]).buffer))]);
  const value = Buffer.concat([bytes(1, 'value'), bytes(5, one), Buffer.from([0xa0, 0x01, 4])]);
  const node = Buffer.concat([bytes(2, 'y'), bytes(4, 'Constant'), bytes(5, value)]);
  const floats = (name: string) => Buffer.concat([bytes(1, name), bytes(2, bytes(1, number(1, 1)))]);
  const graph = Buffer.concat([bytes(1, node), bytes(2, 'sure'), bytes(11, floats('x')), bytes(12, floats('y'))]);
  return Buffer.concat([number(1, 8), bytes(7, graph), bytes(8, number(2, 13))]);
}
