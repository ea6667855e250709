import { is } from '../../../../common/fields/is.ts';
import { secretRoutes } from '../../../../common/records/secret.ts';
import { filledText } from '../../../tools/tool-fields.ts';

export const secretFields = {
  name: filledText(120),
  description: filledText(4000).about('What it opens and when it is used.'),
  tags: is.list(is.text(120), 12).maybe().about('Usage notes.'),
  route: is
    .text(40)
    .maybe()
    .about(`${secretRoutes.join(', ')} or my own; default chosen.`),
  routeFilter: is.text(40).maybe(),
  ids: is.list(is.text(200), 10_000).maybe(),
};
