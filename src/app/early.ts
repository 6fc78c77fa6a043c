/*
 * Asks for the first data as soon as it is loaded, with no call to `start`.
 */
import { requestFirstData } from '../cloud/first-request.ts';

requestFirstData();
