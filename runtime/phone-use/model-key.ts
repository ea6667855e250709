/** "Pixel 7" and "PIXEL_7" are the same phone. */
export function modelKey(model = ''): string {
  return model.toUpperCase().replace(/[^A-Z\d]/g, '');
}
