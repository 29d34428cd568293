import { installAndroidLayer } from './android/install';

// The pages run this as a plain script of their head, so that the layer stands before any of their modules.
installAndroidLayer();
