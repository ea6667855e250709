import { throwBadRequest } from '../errors.ts';
import { redactUrls } from '../redaction/redact-urls.ts';
import { globMatcher } from '../text/glob-matcher.ts';

const longestPattern = 2048;
const longestAddress = 8192;

/**
 * A part of an address, or with "*" a pattern for all of it. An agent sees the address without its tokens, and would
 * otherwise guess them letter by letter.
 */
export function addressMatcher(given: string): (address: string) => boolean {
  if (given.length > longestPattern) {
    throwBadRequest(`An address pattern is at most ${longestPattern} characters; this one has ${given.length}.`);
  }
  const pattern = given.toLowerCase();
  const shown = (address: string) => redactUrls(address).toLowerCase();
  if (!pattern.includes('*')) return (address) => shown(address).includes(pattern);
  const matches = globMatcher(pattern);
  return (address) => address.length <= longestAddress && matches(shown(address));
}
