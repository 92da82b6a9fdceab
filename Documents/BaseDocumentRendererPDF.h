#pragma once

#include "Documents/BaseDocumentRenderer.h"

class PDFDocument;

// Writes a document as a PDF file. TrueType fonts of the layout go into the file; other fonts are the
// fourteen that every reader has, whose characters are those of Western European languages.
class BaseDocumentRendererPDF final : public BaseDocumentRenderer {
public:
    BaseDocumentRendererPDF();
    ~BaseDocumentRendererPDF() override;

private:
    // BaseDocumentRenderer
    bool beginDocument() override;
    std::unique_ptr<DocumentCanvas> newCanvas(BaseDocumentPage& page) override;
    bool saveDocument(const NN<BaseString>& path) override;
    void endDocument() override;

    std::unique_ptr<PDFDocument> document_; // while it renders
};
