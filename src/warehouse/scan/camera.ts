/*
 * Opens the camera, looks for barcodes in its picture at intervals and hands each code to the
 * common scan handling. CAM holds the scanner that is open at the moment; since it can be closed
 * or replaced during any wait, the code compares it with its own camera after waiting. Whatever
 * must be released is put into the camera's stops, which camStop runs.
 */
import { L } from '../../kernel/texts.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { CAM, type Camera, camStop, openCamera, showCode } from './camera-overlay.ts';
import { scanHandle } from './scan-dispatch.ts';

/** Reads barcodes with the camera. */

const FORMATS = ['code_128', 'ean_13', 'ean_8', 'upc_a', 'qr_code', 'code_39', 'data_matrix', 'itf'] as const;

interface Reader {
  detect(picture: HTMLVideoElement): Promise<readonly { rawValue: string }[]>;
}

/** The browser's own reader, which not all browsers have. */
interface ReaderClass {
  new (options: { formats: string[] }): Reader;
  getSupportedFormats(): Promise<string[]>;
}

async function createReader(): Promise<Reader> {
  const own = (globalThis as { BarcodeDetector?: ReaderClass }).BarcodeDetector;
  // A missing reader and a failed query both give an empty list, which leads to the reader loaded
  // on demand. So does a browser reader that supports none of these formats.
  const supported = (await own?.getSupportedFormats().catch(() => [])) ?? [];
  const formats = FORMATS.filter((format) => supported.includes(format));
  if (own && formats.length) return new own({ formats });
  const { createReader } = await import('./barcode-reader.ts');
  return createReader([...FORMATS]);
}

/** Milliseconds between two looks at the picture. */
const LOOK = 160;
/** The code in front of the camera counts again after this time. */
const AGAIN = 1600;

/** Looks at the picture until the scanner closes. */
function read(camera: Camera, reader: Reader): void {
  let last = { code: '', at: 0 };
  const look = async (): Promise<void> => {
    // A failed look counts as an empty picture, so reading goes on.
    const [found] = await reader.detect(camera.video).catch(() => []);
    if (CAM !== camera) return;
    const now = performance.now();
    // A code held in view is passed on at once, ignored at 1000 ms and counted again from 1600 ms.
    // A different code counts immediately.
    if (found && (found.rawValue !== last.code || now - last.at >= AGAIN)) {
      last = { code: found.rawValue, at: now };
      showCode(camera, found.rawValue);
      scanHandle(found.rawValue, 'cam');
    }
    // Handling the code may have closed a single-code scanner, hence the second check. The next
    // look is planned only after this one has ended, so looks never overlap.
    if (CAM === camera) setTimeout(look, LOOK);
  };
  look();
}

/** Opens the camera scanner, for one code or for one after another. */
export async function camScan({ cont = false }: { cont?: boolean } = {}): Promise<void> {
  camStop();
  if (!navigator.mediaDevices) {
    toast(L('الكاميرا غير متاحة في هذا المتصفح', 'The camera is not available in this browser'), true);
    return;
  }
  const camera = openCamera(cont);
  try {
    const stream = await navigator.mediaDevices.getUserMedia({
      video: { facingMode: 'environment', width: { ideal: 1280 } },
      audio: false,
    });
    const free = (): void => {
      for (const track of stream.getTracks()) track.stop();
    };
    // Closed while the browser asked for permission.
    if (CAM !== camera) {
      // The stops ran before this stream existed, so its tracks must be ended here or the camera
      // would stay on.
      free();
      return;
    }
    camera.stops.push(free);
    camera.video.srcObject = stream;
    const [reader] = await Promise.all([createReader(), camera.video.play()]);
    if (CAM === camera) read(camera, reader);
  } catch (error) {
    // Closing the scanner can itself make a pending step fail, which is no error for the user.
    if (CAM !== camera) return;
    console.error(error);
    camStop();
    const isRefused = error instanceof DOMException && error.name === 'NotAllowedError';
    toast(
      isRefused
        ? L('اسمح للمتصفح باستخدام الكاميرا ثم أعد المحاولة', 'Allow the browser to use the camera, then try again')
        : L('تعذر تشغيل الكاميرا', 'Could not start the camera'),
      true,
    );
  }
}

export function install(): void {
  // A bare data-cont attribute reads as an empty string, so its presence is tested, not its truth.
  ACT.add(null, { camscan: (button) => camScan({ cont: button.dataset['cont'] !== undefined }) });
}
