import { is } from '../fields/is.ts';
import { readEnum, readString } from '../fields/params.ts';
import type { LastingGrant } from '../records/lasting-grant.ts';
import { requestChoices, type SecurityRequestView } from '../records/security-request.ts';
import { securityModes } from '../security/security-settings.ts';
import {
  maxSecurityTextChars,
  type SecurityTopicEntry,
  securityTopics,
  trustAgreements,
} from '../security/security-topics.ts';
import { reading, repeatable } from './method.ts';

const mode = is.oneOf(securityModes).unlisted('maybe');

/** The schema names every topic; the reader takes only the agreements. */
const agreement = is
  .field({ type: 'string', enum: securityTopics }, (params, key) => readEnum(params, key, trustAgreements))
  .unlisted('maybe');

/** It must be sent; null goes back to the standard text. */
function textOrNull(allowEmpty: boolean) {
  return is.field({ type: ['string', 'null'] }, (params, key) =>
    params[key] === null ? null : readString(params, key, { max: maxSecurityTextChars, multiline: true, allowEmpty }),
  );
}

/** The text that the caller changed. What others wrote into it since stays. */
const over = is.lines(maxSecurityTextChars, { allowEmpty: true }).maybe();

export const securityMethods = {
  'security.topics': reading<SecurityTopicEntry[]>().takesOnly('The security texts of one mode, topic by topic.', {
    mode,
  }),
  'security.saveTopic': repeatable<SecurityTopicEntry>().takesOnly(
    "The person's own save of a security text; null brings the standard text back.",
    { mode, topic: is.oneOf(securityTopics).unlisted('maybe'), text: textOrNull(true).words(), over },
  ),
  'security.saveTrustAgreement': repeatable<SecurityTopicEntry>().takesOnly(
    'An agent changes a Trust AI agreement under its own name, in Trust AI mode; null brings the standard text back.',
    { topic: agreement, text: textOrNull(false), over: over.about('The text that it replaces, as it was read.') },
  ),
  'security.requests': reading<SecurityRequestView[]>().takes("The steps that wait for the person's permission."),
  'security.answer': repeatable().takesOnly("The person's answer to a security request.", {
    id: is.id,
    answer: is.oneOf(requestChoices).unlisted('maybe'),
  }),
  'security.grants': reading<LastingGrant[]>().takes('What "Always" has opened beside the settings, the newest first.'),
  'security.takeBack': repeatable().takesOnly('The person takes back what an "Always" has opened.', {
    id: is.text(2000),
  }),
  'security.apps': reading<string[]>().takes('The apps that have a window on this PC now.'),
};
