// The small page behind a company's QR code. A phone's browser joins here, and then opens the app.
import '../tokens.css';
import '../base.css';
import '../forced-colors.css';
import '../controls/button.css';
import '../controls/layout/settings-row.css';
import '../controls/fields/input.css';
import './pair.css';
import { render } from 'preact';
import { asObject, asText } from '../../../common/json.ts';
import { watchCompactLayout } from '../foundation/layout.ts';
import { PairPage } from './pair-page.tsx';

/** A name that nobody on the network knows can take long to fail. */
const patienceMs = 2000;
const facts = '/.well-known/ostrel';
const dark = matchMedia('(prefers-color-scheme: dark)');
const shade = () => {
  document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light';
};
dark.addEventListener('change', shade);
shade();
watchCompactLayout();
// Another code scanned in the same tab changes nothing but the end of the address.
addEventListener('hashchange', () => location.reload());

void lastingAddress().then((there) => {
  const root = document.getElementById('app');
  if (there) location.replace(there);
  else if (root) render(<PairPage />, root);
});

/**
 * This page by the PC's name, if the network knows that. All that a browser keeps is bound to the address where it joined, and
 * a router may give the PC another number any day.
 */
async function lastingAddress(): Promise<string | undefined> {
  if (location.protocol !== 'http:' || !/^\d+(\.\d+){3}$/.test(location.hostname)) return undefined;
  const signal = AbortSignal.timeout(patienceMs);
  try {
    const known = await fetch(facts, { signal });
    const there = new URL(location.href);
    there.hostname = asText(asObject(await known.json()).host);
    // Only the same PC lets this page read its answer.
    const answer = await fetch(new URL(facts, there), { signal });
    return answer.ok && there.hostname !== location.hostname ? there.href : undefined;
  } catch {
    return undefined;
  }
}
