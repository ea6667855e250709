import { errorText } from '../../../../common/errors.ts';
import type { JsonSchema } from '../../../../common/fields/json-schema.ts';
import { asObject, tryParseJson } from '../../../../common/json.ts';
import { secretHandleIds } from '../../../../common/secrets/secret-handles.ts';
import { stringList } from '../../../../common/text/front-matter.ts';
import { quoted } from '../../../../common/text/wording.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { WordsBound } from '../../../models/helper-calls/bound-words.ts';
import { secretKind } from '../../../prompts/skills/install/secret-kind.ts';
import type { Services } from '../../../services.ts';
import { catalogHelperRunner } from '../../finder/catalog/describe-entries.ts';

// What a text passes before it leaves the company for the public library.

const internalDetailPattern = new RegExp(
  [
    /\b[a-z]:[\\/]\S*/,
    /(?<=^|[\s`'"([])(?:\/(?:Users|home)\/[^\s/]+|~\/\S*)/,
    /\\\\[\w.-]+\\/,
    /[\w.+-]{1,64}@[a-z\d-]{1,63}(?:\.[a-z\d-]{1,63}){0,8}\.[a-z]{2,24}\b/,
    /\b(?:(?:10|127)\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}\b/,
    /\blocalhost:\d+/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);

const libraryCheckPrompt = [
  'I check a text before it goes into a public library that anyone on the internet reads.',
  'Internal to me are names of people, companies, customers or projects that are not public, account names or IDs, file paths of a PC, internal hosts and URLs, and prices, figures or plans of a business.',
  'Public tools, programming languages, libraries, well-known products and public websites are fine with me.',
  'I answer with JSON: internal (true when anything internal is in it) and found (each internal detail, a few words each).',
].join('\n');

const libraryCheckSchema: JsonSchema = {
  type: 'object',
  properties: { internal: { type: 'boolean' }, found: { type: 'array', items: { type: 'string' } } },
  required: ['internal', 'found'],
  additionalProperties: false,
};

/** In words that follow "holds". A stored value in a tool's arguments has become its handle by now. */
export function heldSecret({ secrets }: Services, text: string): string | undefined {
  if (secrets.redact(text) !== text || secrets.list().some(({ id }) => secretHandleIds(text).includes(id)))
    return 'a stored secret value';
  const kind = secretKind(text);
  return kind && `what looks like ${kind}`;
}

/** Why the text must stay here; nothing when it may go. The model is asked last, and is no further away than `bound` says. */
export async function whyNotPublic(services: Services, text: string, bound: WordsBound): Promise<string | undefined> {
  const secret = heldSecret(services, text);
  if (secret) return `the text holds ${secret}. I write it out before anything goes public.`;
  const detail = internalDetailPattern.exec(text)?.[0];
  if (detail)
    return `${quoted(detail, 80)} belongs to this PC or a person. I write such details out, then share again.`;
  const run = catalogHelperRunner(services, bound);
  if (!run) return 'no model is connected to check the text for internal names, so it stays here for now.';
  try {
    const request = {
      purpose: 'library-check',
      system: libraryCheckPrompt,
      schema: libraryCheckSchema,
      deadlineMs: 90 * secondMs,
    };
    const answer = await run({ ...request, prompt: text });
    const written = answer.text.slice(answer.text.indexOf('{'), answer.text.lastIndexOf('}') + 1);
    const { internal, found } = asObject(answer.structured ?? tryParseJson(written));
    if (typeof internal !== 'boolean') return 'the check gave no clear answer, so the text stays here for now.';
    const named = stringList(found).slice(0, 8).join('; ') || 'not named';
    return internal
      ? `the check found internal details (${named}). I write them out, then share again – or keep it here.`
      : undefined;
  } catch (error) {
    return `the check did not answer (${errorText(error)}).`;
  }
}
