import { listPages, pageHtml } from '../../storage/custom/pages.ts';
import type { Handler } from '../registrar.ts';

export const getPages: Handler<'pages.list'> = (_, { services }) => listPages(services.paths.data);

export const getPageHtml: Handler<'pages.read'> = ({ name }, { services }) => ({
  html: pageHtml(services.paths.data, name),
});
