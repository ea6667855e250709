import { pageMethods } from '../../../common/methods/pages.ts';
import { registrar } from '../registrar.ts';
import { getPageHtml, getPages } from './pages.ts';

export const registerPagesRpc = registrar(pageMethods, {
  'pages.list': { agent: 'open', secure: true, run: getPages },
  'pages.read': { agent: 'open', secure: true, run: getPageHtml },
});
