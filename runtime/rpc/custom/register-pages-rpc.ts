import { pageMethods } from '../../../common/methods/pages.ts';
import { listPages, pageHtml } from '../../storage/custom/pages.ts';
import { type Handler, registrar } from '../registrar.ts';

const getPages: Handler<'pages.list'> = (_, { services }) => listPages(services.paths.data);

const getPageHtml: Handler<'pages.read'> = ({ name }, { services }) => ({
  html: pageHtml(services.paths.data, name),
});

export const registerPagesRpc = registrar(pageMethods, {
  'pages.list': { agent: 'open', secure: true, run: getPages },
  'pages.read': { agent: 'open', secure: true, run: getPageHtml },
});
