const EVERY_MS = 10_000;

/** A reporter for Vitest that tells how far a run has come, and names a test as soon as it fails. */
export default class Progress {
  files = 0;
  done = 0;
  tests = 0;
  toldAt = Date.now();

  onTestRunStart(files) {
    this.files = files.length;
  }

  onTestCaseResult(test) {
    this.tests += 1;
    if (test.result().state === 'failed') console.log(`• Failed: ${test.module.relativeModuleId} > ${test.fullName}`);
  }

  onTestModuleEnd() {
    this.done += 1;
    if (Date.now() - this.toldAt < EVERY_MS) return;
    this.toldAt = Date.now();
    console.log(`• ${this.done} of ${this.files} test files, ${this.tests} tests so far`);
  }
}
