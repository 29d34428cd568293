/*
 * Starts the page by handing its document and the Android layer to `openWorkspace`.
 */
import { androidLayer } from '../shell/android';
import { openWorkspace } from './open-workspace';

void openWorkspace(document, androidLayer());
