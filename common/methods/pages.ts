import { is } from '../fields/is.ts';
import type { CustomPage } from '../records/custom-page.ts';
import { reading } from './method.ts';

export const pageMethods = {
  'pages.list': reading<CustomPage[]>().takes('Lists the custom pages of the data folder.'),
  'pages.read': reading<{ html: string }>().takesOnly('The HTML document of a custom page.', {
    name: is.text(200).bounded(),
  }),
};
