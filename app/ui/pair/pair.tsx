// The small page behind a company's QR code. A phone's browser joins here, and then opens the app.
import '../tokens.css';
import '../base.css';
import '../forced-colors.css';
import '../controls/button.css';
import '../controls/layout/settings-row.css';
import '../controls/fields/input.css';
import './pair.css';
import { render } from 'preact';
import { watchCompactLayout } from '../foundation/layout.ts';
import { lastingAddress } from './lasting-address.ts';
import { PairPage } from './pair-page.tsx';

const dark = matchMedia('(prefers-color-scheme: dark)');
const shade = () => {
  document.documentElement.dataset.shade = dark.matches ? 'dark' : 'light';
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
