import type { ElementHandle, Frame, Locator, Page, Selectors } from 'playwright-core';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { maskedTexts } from '../../../common/browser/masked-texts.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { type SecretFieldValues, secretFieldEngine } from '../../../common/in-page/secret-field-engine.ts';
import { secretFieldParts } from '../../../common/in-page/secret-fields.ts';
import { urlHost } from '../../../common/web-hosts.ts';

const engine = 'secret-field';
const answerMs = 1500;
const longestValue = 500;
let registered: Promise<void> | undefined;

/** Before the first browser starts. The driver knows its engines for as long as the process lives. */
export function registerSecretFields(selectors: Selectors): Promise<void> {
  const content = pageScript(secretFieldEngine, secretFieldParts);
  registered ??= selectors.register(engine, { content }, { contentScript: true });
  return registered;
}

export async function isSecretFieldElement(element: ElementHandle): Promise<boolean> {
  return (await element.$(`${engine}=own`)) !== null;
}

/** The element has a stored secret in it: from now on nobody sees what stands there, whatever becomes of the field. */
export async function coverField(element: ElementHandle): Promise<void> {
  await element.$(`${engine}=received`);
}

/** What a picture leaves out: the secret fields of all frames, and each text that `mask` would change for the agent. */
export async function secretMasks(page: Page, mask: (text: string, url: string) => string): Promise<Locator[]> {
  const fields = page.frames().map((frame) => frame.locator(`${engine}=all`));
  const shown = page.frames().map(async (frame) => {
    const texts: string[] = JSON.parse((await reportOf(frame, 'texts')) ?? '[]');
    const numbers = maskedTexts(texts, (text) => mask(text, addressOf(frame))).map((text) => texts.indexOf(text));
    return numbers.length > 0 ? frame.locator(`${engine}=shows ${numbers}`) : [];
  });
  const read = await Promise.allSettled(shown);
  return [...fields, ...read.flatMap((one) => (one.status === 'fulfilled' ? one.value : []))];
}

/** Learns what stands in the page's secret fields now, and gives what an outline of the page must not show. */
export async function readSecretFields(page: Page, hidden: HiddenBySite): Promise<string[]> {
  const read = await readFrames(page);
  for (const { frame, values } of read) hidden.learn(values.secret, addressOf(frame));
  const values = read.flatMap(({ values: { secret, doubtful } }) => [...secret, ...doubtful]);
  return [...new Set(values.filter(({ length }) => length <= longestValue).flatMap(asShown))];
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

/** A frame without an address of its own is its parent's. */
export function addressOf(frame: Frame): string {
  const parent = frame.parentFrame();
  return parent && !urlHost(frame.url()) ? addressOf(parent) : frame.url();
}

/** An outline has one blank where the value has several. */
function asShown(value: string): string[] {
  const line = value.replace(/\s+/g, ' ').trim();
  const isCard = /^[\d -]{12,23}$/.test(line);
  return [value, line, ...(isCard ? [line.replace(/\D/g, '')] : [])].filter(Boolean);
}
