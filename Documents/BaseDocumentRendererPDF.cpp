/*
 * Hands each step of a pass to a PDFDocument that exists from beginDocument() to endDocument().
 * The constructor and destructor stand here because unique_ptr needs the complete class, which the
 * header merely declares.
 */
#include "Documents/BaseDocumentRendererPDF.h"

#include "Documents/PDFDocument.h"

BaseDocumentRendererPDF::BaseDocumentRendererPDF() = default;
BaseDocumentRendererPDF::~BaseDocumentRendererPDF() = default;

bool BaseDocumentRendererPDF::beginDocument() {
    document_ = PDFDocument::open(*this);
    return document_ != nullptr;
}

std::unique_ptr<DocumentCanvas> BaseDocumentRendererPDF::newCanvas(BaseDocumentPage& page) {
    return document_->newCanvas(page);
}

bool BaseDocumentRendererPDF::saveDocument(const NN<BaseString>& path) {
    return document_->save(path);
}

void BaseDocumentRendererPDF::endDocument() {
    document_.reset();
}
