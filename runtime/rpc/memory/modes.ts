import type { Handler } from '../registrar.ts';

export const getModes: Handler<'modes.list'> = (_, { services: { modes } }) => {
  // The page asks right after it has saved a mode's file.
  modes.invalidate();
  return modes.list();
};

export const writeMode: Handler<'modes.save'> = (fields, { services }) => services.modes.save({ ...fields });

export const deleteMode: Handler<'modes.delete'> = ({ key }, { services }) => ({
  ok: true,
  ...services.modes.remove(key),
});
