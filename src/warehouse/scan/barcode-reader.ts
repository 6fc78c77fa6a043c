import { BarcodeDetector, type BarcodeFormat, prepareZXingModule } from 'barcode-detector/ponyfill';
import wasm from 'zxing-wasm/reader/zxing_reader.wasm?url';

/** Reads barcodes in browsers without a reader of their own. Loaded on first use. */

prepareZXingModule({ overrides: { locateFile: () => wasm } });

export const createReader = (formats: BarcodeFormat[]): BarcodeDetector => new BarcodeDetector({ formats });
