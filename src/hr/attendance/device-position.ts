/*
 * Asks the browser for one precise position and returns it with its accuracy rounded to a whole
 * number. Failures reach the user as a message in both languages.
 */
import { fail } from '../../kernel/texts.ts';

/** The present place of the device. */
export async function essLocate(): Promise<{ lat: number; lng: number; acc: number }> {
  // Stands before the try, so that the catch can't replace its message.
  if (!navigator.geolocation) fail('جهازك لا يدعم تحديد الموقع', 'This device cannot share its location');
  try {
    // With maximumAge 0 no cached position counts; after 20 seconds the promise rejects.
    const { coords } = await new Promise<GeolocationPosition>((found, failed) =>
      navigator.geolocation.getCurrentPosition(found, failed, { enableHighAccuracy: true, timeout: 20_000, maximumAge: 0 }),
    );
    return { lat: coords.latitude, lng: coords.longitude, acc: Math.round(coords.accuracy || 0) };
  } catch (error) {
    // Code 1 means permission denied; other errors, such as a timeout, get the general message.
    if ((error as GeolocationPositionError).code === 1)
      fail(
        'لم يُسمح باستخدام الموقع. اسمح للموقع أو التطبيق بالوصول لموقعك من إعدادات المتصفح أو الجوال ثم حاول مرة أخرى',
        'Location access was denied. Allow location for this site or app in your browser or phone settings, then try again',
      );
    return fail('تعذر تحديد موقعك. فعّل GPS وحاول مرة أخرى', 'Could not get your location. Turn on GPS and try again');
  }
}
