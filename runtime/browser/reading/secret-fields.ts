import type { ElementHandle, Frame, Locator, Page, Selectors } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { maskedTexts } from '../../../common/browser/masked-texts.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { secretFieldEngine } from '../../../common/in-page/secret-field-engine.ts';
import { secretFieldParts } from '../../../common/in-page/secret-fields.ts';
import {
  type JudgedField,
  type SecretFieldValues,
  secretKeeper,
  writtenFields,
} from '../../../common/in-page/secret-keeper.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { addressOf, pathOf } from './frame-path.ts';

const engine = 'secret-field';
const answerMs = 1500;
const longestValue = 500;
let registered: Promise<void> | undefined;

/** Before the first browser starts. The driver knows its engines for as long as the process lives. */
export function registerSecretFields(selectors: Selectors): Promise<void> {
  const content = pageScript(secretFieldEngine, secretKeeper, secretFieldParts, writtenFields);
  registered ??= selectors.register(engine, { content }, { contentScript: true });
  return registered;
}

export async function isSecretFieldElement(element: ElementHandle): Promise<boolean> {
  return (await element.$(`${engine}=own`)) !== null;
}

export async function judgeField(element: ElementHandle): Promise<JudgedField> {
  const report = await element.$(`${engine}=judged`);
  return JSON.parse((await report?.textContent()) ?? '') as JudgedField;
}

/** The page may show by now what stands there. */
export async function tookPassword(element: ElementHandle): Promise<boolean> {
  return (await element.$(`${engine}=password`)) !== null;
}

/** The element has a stored secret in it: from now on nobody sees what stands there, whatever becomes of the field. */
export async function coverField(element: ElementHandle): Promise<void> {
  await element.$(`${engine}=received`);
}

/**
 * What a picture leaves out: the secret fields of all frames, each text that `mask` would change for the agent, and the
 * frames that are closed to it.
 */
export async function secretMasks(page: Page, view: AgentView, mask: (text: string) => string): Promise<Locator[]> {
  const fields = page.frames().map((frame) => frame.locator(`${engine}=all`));
  const shown = page.frames().map(async (frame) => {
    const path = pathOf(frame);
    if (!view.isOpen(path)) return ownerOf(frame);
    const texts: string[] = JSON.parse((await reportOf(frame, 'texts')) ?? '[]');
    const told = (text: string) => mask(view.text(text, path, 'redactLong'));
    const numbers = maskedTexts(texts, told).map((text) => texts.indexOf(text));
    return numbers.length > 0 ? frame.locator(`${engine}=shows ${numbers}`) : [];
  });
  const read = await Promise.allSettled(shown);
  return [...fields, ...read.flatMap((one) => (one.status === 'fulfilled' ? one.value : []))];
}

/** The element around a frame; while that can't be found, all that might be it. */
async function ownerOf(frame: Frame): Promise<Locator | []> {
  const all = frame.parentFrame()?.locator('iframe, frame, object, embed');
  if (!all) return [];
  const find = async () => {
    const [owner, elements] = await Promise.all([frame.frameElement(), all.elementHandles()]);
    const areSame = elements.map((one) => one.evaluate((element, other) => element === other, owner));
    return (await Promise.all(areSame)).indexOf(true);
  };
  const index = await answerWithin(answerMs, find()).catch(() => -1);
  return index < 0 ? all : all.nth(index);
}

/**
 * Learns what stands in the page's secret fields now, and gives what an outline of the page must not show. `isWhole`: there
 * is no more than that.
 */
export async function readSecretFields(
  page: Page,
  hidden: HiddenBySite,
): Promise<{ values: string[]; isWhole: boolean }> {
  const read = await readFrames(page);
  for (const { frame, values } of read) hidden.learn(values.secret, addressOf(frame));
  const values = read.flatMap(({ values: { secret, doubtful } }) => [...secret, ...doubtful]);
  const short = values.filter(({ length }) => length <= longestValue);
  const isWhole = read.length === page.frames().length && short.length === values.length;
  return { values: [...new Set(short.flatMap(asShown))], isWhole };
}

/** A script could spell what stands there in any way, so that no masking would know it. */
export async function holdsSecret(page: Page): Promise<boolean> {
  return (await readFrames(page)).some(({ values }) => values.holdsSecret);
}

/** A frame that hangs is left out. */
async function readFrames(page: Page): Promise<{ frame: Frame; values: SecretFieldValues }[]> {
  const read = page.frames().map(async (frame) => {
    return { frame, values: JSON.parse((await reportOf(frame, 'values')) ?? '') as SecretFieldValues };
  });
  return (await Promise.allSettled(read)).flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
}

function reportOf(frame: Frame, what: 'values' | 'texts'): Promise<string | null> {
  return frame.locator(`${engine}=${what}`).textContent({ timeout: answerMs });
}

/** An outline has one blank where the value has several. */
function asShown(value: string): string[] {
  const line = value.replace(/\s+/g, ' ').trim();
  const isCard = /^[\d -]{12,23}$/.test(line);
  return [value, line, ...(isCard ? [line.replace(/\D/g, '')] : [])].filter(Boolean);
}
