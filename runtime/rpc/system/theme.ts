import { readTheme } from '../../storage/custom/theme.ts';
import type { Handler } from '../registrar.ts';

export const getTheme: Handler<'theme.get'> = (_, { services }) => ({
  css: readTheme(services.paths.data, services.log),
});
