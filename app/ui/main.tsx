import './tokens.css';
import './base.css';
import './forced-colors.css';
import './print.css';
import { bootUi } from './boot/boot-ui.tsx';

try {
  bootUi();
} catch (error) {
  console.error('[ui] boot failed', error);
}
