export const settingPatterns = {
  clock: /^([01]\d|2[0-3]):[0-5]\d$/,
  language: /^[a-z]{2,3}(-[A-Za-z0-9]{2,8})*$/,
  googleClientId: /^[A-Za-z0-9._-]{1,200}$/,
  microsoftClientId: /^[0-9a-fA-F]{8}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{12}$/,
  navKey: /^[a-z][a-z0-9-]{0,39}$/,
  speaker: /^\d{1,2}$/,
  stun: /^stun:([A-Za-z0-9.-]{1,253}|\[[0-9A-Fa-f:.]{2,45}\])(:[0-9]{1,5})?$/,
};
