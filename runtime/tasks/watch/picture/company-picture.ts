import { errorText } from '../../../../common/errors.ts';
import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { dayLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { readCompanyPicture, storeCompanyPicture } from '../company-picture-file.ts';
import { gatherPictureInput, readableSpan } from './picture-input.ts';
import type { PictureModel } from './picture-model.ts';
import { pictureTime } from './picture-words.ts';
import { writerInstructions } from './writer-instructions.ts';

const everyMs = 3 * hourMs;
const firstAfterMs = 5 * minuteMs;
const staleAfterMs = 48 * hourMs;
const firstLooksBackMs = 24 * hourMs;
const minChars = 40;
const maxChars = 4000;

/** Keeps the company picture up to date. Gives the function that stops it. */
export function startCompanyPicture(services: Services, model: PictureModel): () => void {
  const now = services.clock.now();
  const dueAt = (readCompanyPicture(services.paths.data)?.at ?? 0) + everyMs;
  const firstAt = Math.min(Math.max(dueAt, now + firstAfterMs), now + everyMs);
  const stopping = new AbortController();
  const removeJob = services.scheduler.every(everyMs, firstAt, () =>
    writeCompanyPicture(services, model, stopping.signal).catch((error) => {
      if (!stopping.signal.aborted) services.log.warn('company picture not written', { error: errorText(error) });
    }),
  );
  return () => {
    stopping.abort();
    removeJob();
  };
}

export async function writeCompanyPicture(
  services: Services,
  callModel: PictureModel,
  signal: AbortSignal,
): Promise<'skipped' | 'unchanged' | 'written'> {
  if (!services.pcs.keepsCompanyDuties()) return 'skipped';
  const now = services.clock.now();
  const stored = readCompanyPicture(services.paths.data);
  const previous = stored && now - stored.through <= staleAfterMs ? stored : undefined;
  const span = readableSpan(services, previous?.through ?? now - (stored ? staleAfterMs : firstLooksBackMs), now);
  const looked = { at: now, through: span.through };

  const input = gatherPictureInput(services, span, now, previous?.text);
  if (!input) {
    if (previous) storeCompanyPicture(services.paths.data, { ...previous, ...looked });
    return previous ? 'unchanged' : 'skipped';
  }
  const {
    text: answer,
    model,
    inputTokens,
  } = await callModel({ system: writerInstructions, input: input.text, signal });
  if (signal.aborted) return 'skipped';
  const zone = personZone(services);
  const [weekday] = dayLabel(now, zone, now).split(' ');
  const text = finishPicture(services.secrets.redact(answer), `${weekday} ${pictureTime(now, zone)}`);
  storeCompanyPicture(services.paths.data, { text, model, ...looked });

  const { newLines: lines, chats, taskChanges } = input;
  const sizes = { inputTokens, inputChars: input.text.length, lines, chats, taskChanges, chars: text.length };
  services.log.info('company picture written', { model, ...sizes });
  return 'written';
}

function finishPicture(answer: string, time: string): string {
  const picture = answer
    .replace(/\r\n?/g, '\n')
    .trim()
    .replace(/^```[\w-]*[ \t]*\n|\n```$/g, '')
    .trim();
  if (picture.length < minChars) throw new Error('the model gave no picture');
  const prefix = `As of ${time}.\n\n`;
  const room = maxChars - prefix.length;
  if (picture.length <= room) return prefix + picture;
  return prefix + picture.slice(0, room).replace(/\n.*$/, '').trimEnd();
}
